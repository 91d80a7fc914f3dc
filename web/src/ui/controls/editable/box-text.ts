/** The text that a chip stands for in the value; nothing for any other element. */
export type MarkerOf = (element: HTMLElement) => string | undefined;

/** Stands for a chip where its own text must not be read, as in the search for an "@" that is being typed. */
export const CHIP_CHARACTER = "\uFFFC";

const isBlock = ({ tagName }: Element) => tagName === "DIV" || tagName === "P";

/** The nodes as text. Browsers write new lines as characters, as breaks or, when text is pasted, as blocks. */
export function readNodes(root: Node, markerOf: MarkerOf): string {
  let text = "";
  const read = (parent: Node) => {
    for (const node of parent.childNodes) {
      if (node instanceof Text) text += node.data;
      if (!(node instanceof HTMLElement)) continue;
      const marker = markerOf(node);
      if (marker !== undefined) text += marker;
      else if (node.tagName === "BR") text += "\n";
      else {
        if (isBlock(node) && text && !text.endsWith("\n")) text += "\n";
        read(node);
      }
    }
  };
  read(root);
  return text.replaceAll("\uFEFF", "");
}

/** The value of a box. Its last line break only holds the caret's line open: it is never seen, so it isn't read. */
export const readBox = (box: HTMLElement, markerOf: MarkerOf): string => readNodes(box, markerOf).replace(/\n$/, "");

/**
 * Ends the box with a line break. Without one Chromium loses its place there: of a word that an input method composes
 * right behind a chip, the first letter stays.
 */
export function holdLastLine(box: HTMLElement, markerOf: MarkerOf): void {
  if (box.hasChildNodes() && !readNodes(box, markerOf).endsWith("\n")) box.append(document.createElement("br"));
}

export function drawBox(box: HTMLElement, pieces: readonly (string | Node)[]): void {
  box.replaceChildren(...pieces.filter((piece) => piece !== ""));
  if (box.hasChildNodes()) box.append(document.createElement("br"));
}

/** The selection, while all of it lies in the box. */
export function selectionIn(box: HTMLElement): Selection | null {
  const selection = getSelection();
  return selection && box.contains(selection.anchorNode) && box.contains(selection.focusNode) ? selection : null;
}

export function textBeforeCaret(box: HTMLElement, markerOf: MarkerOf): string | null {
  const selection = selectionIn(box);
  if (!selection?.focusNode) return null;
  const range = document.createRange();
  range.setStart(box, 0);
  range.setEnd(selection.focusNode, selection.focusOffset);
  return readNodes(range.cloneContents(), markerOf);
}

/** Where that many characters of the value stand before; behind a chip rather than inside of it. */
function findPlace(box: HTMLElement, offset: number, markerOf: MarkerOf): [node: Node, offset: number] {
  let left = offset;
  for (const [index, node] of box.childNodes.entries()) {
    const isText = node instanceof Text;
    const length = isText ? node.length : ((node instanceof HTMLElement && markerOf(node)) || "\n").length;
    if (isText && left <= length) return [node, Math.max(left, 0)];
    if (left <= 0) return [box, index];
    left -= length;
  }
  return [box, box.childNodes.length];
}

export const placeCaret = (box: HTMLElement, offset: number, markerOf: MarkerOf): void =>
  getSelection()?.collapse(...findPlace(box, offset, markerOf));

/**
 * Leads the caret out of a chip. Chromium puts it there when the user clicks behind the last one, and then nothing that
 * is typed arrives.
 */
export function leaveChip(box: HTMLElement, markerOf: MarkerOf): void {
  const selection = selectionIn(box);
  if (!selection?.isCollapsed) return;
  for (let node = selection.anchorNode; node && node !== box; node = node.parentNode) {
    if (!(node instanceof HTMLElement) || markerOf(node) === undefined) continue;
    const range = document.createRange();
    range.selectNode(node);
    range.collapse(selection.anchorOffset === 0);
    selection.collapse(range.startContainer, range.startOffset);
    return;
  }
}

/**
 * The chip that Backspace or Delete takes away: the one beside the caret, or beside the blanks there.
 * A new line between the two is the user's own and goes first.
 */
export function chipBesideCaret(
  box: HTMLElement,
  markerOf: MarkerOf,
  direction: "backward" | "forward",
): HTMLElement | null {
  const selection = selectionIn(box);
  if (!selection?.isCollapsed || !selection.anchorNode) return null;
  const { anchorNode, anchorOffset } = selection;
  const isBackward = direction === "backward";
  const next = (node: Node) => (isBackward ? node.previousSibling : node.nextSibling);
  let node: Node | null | undefined;
  if (anchorNode instanceof Text) {
    if (anchorOffset !== (isBackward ? 0 : anchorNode.length)) return null;
    node = next(anchorNode);
  } else {
    node = anchorNode.childNodes[isBackward ? anchorOffset - 1 : anchorOffset];
  }
  while (node instanceof Text && /^[^\S\n]*$/.test(node.data)) node = next(node);
  return node instanceof HTMLElement && markerOf(node) !== undefined ? node : null;
}
