/**
 * Keeps all keys while it has the focus, or something in it. A player isn't among them: it takes the focus with every
 * press on its node, and has no use for the keys that delete, copy or undo.
 */
const KEEPS_KEYS =
  "input,textarea,select,[contenteditable]:not([contenteditable=false]),[data-canvas-no-zoom],[data-canvas-shortcuts-ignore],[role=dialog],[role=alertdialog],[role=menu]";
/**
 * Nothing beneath it is the user's target. A button that is switched off while it has the focus leaves that to the body,
 * and a paste goes to the text that was selected last, wherever the focus is.
 */
const OPEN_DIALOG = ":is([data-slot=dialog-content],[data-slot=confirm-dialog])[data-state=open]";
/** The canvas and what stands on it. */
const CANVAS = "[data-canvas-shortcuts]";
/** Whoever is at work there is still where he has opened it, unless it says that it has nothing to do with a canvas. */
const LAYER = "[data-radix-popper-content-wrapper],[data-slot=select-content],[role=dialog],[role=alertdialog],.dims";

/**
 * "canvas": all keys are the canvas's. "beside": only those that lose nothing, like undo, for letters and Delete were
 * meant for something else. "focused": none, whatever has the focus keeps them.
 */
export type KeyOwner = "canvas" | "beside" | "focused";

/** Where the user was at work last. */
let last: KeyOwner = "canvas";

/** Takes letters while nothing else has the focus, and hands them on to a node. */
export const isLetterCatcher = (target: EventTarget | null): boolean =>
  target instanceof Element && "editContext" in target && Boolean(target.editContext);

/** Whether nothing has the focus that somebody could go on in. */
export const isFocusLost = ({ activeElement, body } = document): boolean =>
  !activeElement || activeElement === body || isLetterCatcher(activeElement);

/** Whether nothing is done there with the keys: it was clicked, and has the focus only for that. */
export function isLeft(element: Element | null): boolean {
  if (element === document.body) return true;
  const isClicked = element?.matches(":is(a,button,video,audio):not(:focus-visible,[aria-expanded=true])");
  return isClicked === true && !element?.closest(KEEPS_KEYS);
}

/** Who has the keys, or a paste, that come to that element; by default those that come now. */
export function keyOwner(target: EventTarget | null = document.activeElement): KeyOwner {
  const isKept = target instanceof Element && target.closest(KEEPS_KEYS) !== null;
  return isKept || document.querySelector(OPEN_DIALOG) ? "focused" : last;
}

/** Whether a press fell on the canvas, had no menu or dialog kept it from all others to close with it. */
function isCanvasBeneath({ clientX, clientY }: MouseEvent): boolean {
  const { style } = document.body;
  const { pointerEvents } = style;
  style.pointerEvents = "";
  const found = document.elementsFromPoint(clientX, clientY).find((element) => !element.closest(LAYER));
  style.pointerEvents = pointerEvents;
  return Boolean(found?.closest(CANVAS));
}

function workAt(place: EventTarget | null | undefined): void {
  if (!(place instanceof Element)) return;
  const layer = place.closest(LAYER);
  if (!layer) last = place.closest(CANVAS) ? "canvas" : "beside";
  else if (layer.matches("[data-canvas-shortcuts-ignore]")) last = "beside";
}

/**
 * A canvas that opens has the keys, until the user is at work elsewhere. Where the focus goes by itself tells nothing: a
 * dialog gives it back, wherever the press was that has closed it.
 */
export function followKeyOwner(): () => void {
  const listening = new AbortController();
  const options = { signal: listening.signal, capture: true };
  last = "canvas";
  const onPress = (event: PointerEvent) => {
    const { target } = event;
    // What only closes a layer gives the canvas no keys, but may take them from it.
    if (!(target instanceof Element && target.matches(":root,.dims"))) workAt(target);
    else if (!isCanvasBeneath(event)) last = "beside";
  };
  addEventListener("pointerdown", onPress, options);
  addEventListener("drop", ({ target }) => workAt(target), options);
  addEventListener("input", ({ target }) => workAt(target), options);
  // It comes to whatever the key has led to.
  addEventListener("keyup", ({ key, target }) => key === "Tab" && target !== document.body && workAt(target), options);
  return () => listening.abort();
}
