/** Browsers take two presses for a double click when no more than this lies between them. */
const DOUBLE_CLICK_MS = 500;
const DOUBLE_CLICK_PX = 5;

/** What may close by a press on something in it. */
const LAYER = "[role=dialog],[role=alertdialog],[role=listbox]";

/** The first press of what may become a double click, and what it was made on. */
interface FirstPress {
  button: Element | null;
  wasOpen: boolean;
  layer: Element | null;
}

const isOpen = (button: Element | null): boolean => button?.ariaExpanded === "true";
const isClosed = (layer: Element): boolean => !layer.isConnected || layer.matches("[data-state=closed]");
const isSamePlace = (a: PointerEvent, b: PointerEvent): boolean =>
  Math.hypot(a.clientX - b.clientX, a.clientY - b.clientY) <= DOUBLE_CLICK_PX;
/** Whether the button is still there, though something may lie over it. */
function isBeneath({ clientX: x, clientY: y }: MouseEvent, button: Element): boolean {
  const { left, top, right, bottom } = button.getBoundingClientRect();
  return x >= left && x <= right && y >= top && y <= bottom;
}
/** Whether the second press would close what the first one has opened, or fall on what nobody means. */
function isVain(event: MouseEvent, { button, wasOpen, layer }: FirstPress): boolean {
  if (layer && isClosed(layer)) return true;
  if (!button) return false;
  if (button.matches("[data-once]")) return true;
  if (event.composedPath().includes(button)) return isOpen(button) && !wasOpen;
  return isBeneath(event, button) || button.matches("[role=menuitem],[role=toolbar] button");
}

/**
 * A double click on a button that opens something does what one click does: the second press would close it before it
 * was seen. Nor does it press what has come over the button, or was beneath a menu, a bar, a list or a dialog that went
 * with the first one: a node that was just added there would lose its panel, and whatever has a "Delete" there would be
 * the next to go. Where another button has gone, it marks no words and takes no focus. A switch switches twice, and so
 * does every other button, unless it says `data-once`: nobody wants the same copy twice.
 */
export function takeDoubleClicksForOne(): () => void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let first: FirstPress = { button: null, wasOpen: false, layer: null };
  let last: PointerEvent | null = null;
  let press: "first" | "again" | "elsewhere" = "first";
  const onPress = (event: PointerEvent) => {
    const isSecond = last !== null && isSamePlace(last, event) && event.timeStamp - last.timeStamp < DOUBLE_CLICK_MS;
    last = event;
    if (isSecond && isVain(event, first)) {
      press = "again";
      event.stopPropagation();
      // The focus stays where it has gone, or a menu would close.
      event.preventDefault();
      return;
    }
    press = isSecond && first.button && !event.composedPath().includes(first.button) ? "elsewhere" : "first";
    const target = event.target instanceof Element ? event.target : null;
    const button = target?.closest("button,[role=menuitem]") ?? null;
    first = { button, wasOpen: isOpen(button), layer: target?.closest(LAYER) ?? null };
  };
  const onMouseDown = (event: MouseEvent) => {
    if (press === "elsewhere" && event.detail > 1) event.preventDefault();
  };
  const onClick = (event: MouseEvent) => {
    if (press === "again" && event.detail > 1) event.stopPropagation();
  };
  addEventListener("pointerdown", onPress, options);
  addEventListener("mousedown", onMouseDown, options);
  addEventListener("click", onClick, options);
  return () => listening.abort();
}

/** Waits until no press can be the second one of a double click, which would fall on whatever has come there since. */
export function afterDoubleClick(then: () => void): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  let timer = 0;
  const stop = () => {
    clearTimeout(timer);
    listening.abort();
  };
  const wait = () => {
    clearTimeout(timer);
    timer = Number(
      setTimeout(() => {
        stop();
        then();
      }, DOUBLE_CLICK_MS),
    );
  };
  addEventListener("pointerdown", () => clearTimeout(timer), { signal, capture: true });
  addEventListener("pointerup", wait, { signal, capture: true });
  wait();
  return stop;
}
