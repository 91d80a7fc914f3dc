/** Browsers take two presses for a double click when no more than this lies between them. */
const DOUBLE_CLICK_MS = 500;
const DOUBLE_CLICK_PX = 5;

/** Some tell what they have switched by their label alone: "Play" and "Pause". */
const stateOf = ({ ariaExpanded }: Element): string => `${ariaExpanded}`;
const isSamePlace = (a: PointerEvent, b: PointerEvent): boolean =>
  Math.hypot(a.clientX - b.clientX, a.clientY - b.clientY) <= DOUBLE_CLICK_PX;
/** Whether the button is still there, though something may lie over it. */
function isBeneath({ clientX: x, clientY: y }: MouseEvent, button: Element): boolean {
  const { left, top, right, bottom } = button.getBoundingClientRect();
  return x >= left && x <= right && y >= top && y <= bottom;
}
/** Whether the second press would take back what the first one did, or fall on what nobody means. */
function isVain(event: MouseEvent, button: Element, stateBefore: string): boolean {
  if (event.composedPath().includes(button)) return stateOf(button) !== stateBefore;
  return isBeneath(event, button) || button.matches("[role=menuitem],[role=toolbar] button");
}

/**
 * A double click on a button does what one click does. The second press takes nothing back that the first one has
 * opened or switched, before it was seen, nor presses what has come over the button, or was beneath a menu or a bar: a
 * node that was just added there would lose its panel, and one beneath "Delete" would be the next to go. Where another
 * button has gone, it marks no words and takes no focus.
 */
export function takeDoubleClicksForOne(): () => void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let button: Element | null = null;
  let stateBefore = "";
  let last: PointerEvent | null = null;
  let layer: Element | null = null;
  let press: "first" | "again" | "elsewhere" = "first";
  const onPress = (event: PointerEvent) => {
    const isSecond = last !== null && isSamePlace(last, event) && event.timeStamp - last.timeStamp < DOUBLE_CLICK_MS;
    last = event;
    const hasClosed = layer !== null && (!layer.isConnected || layer.getAttribute("data-state") === "closed");
    if (isSecond && button && (hasClosed || isVain(event, button, stateBefore))) {
      press = "again";
      event.stopPropagation();
      // The focus stays where it has gone, or a menu would close.
      event.preventDefault();
      return;
    }
    press = isSecond && button && !event.composedPath().includes(button) ? "elsewhere" : "first";
    button = event.target instanceof Element ? event.target.closest("button,[role=menuitem]") : null;
    stateBefore = button ? stateOf(button) : "";
    layer =
      button?.closest("[role=dialog],[role=alertdialog],[role=listbox],[data-radix-popper-content-wrapper]") ?? null;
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
