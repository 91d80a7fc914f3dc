/** Browsers take two presses for a double click when no more than this lies between them. */
const DOUBLE_CLICK_MS = 500;
const DOUBLE_CLICK_PX = 5;

const stateOf = ({ ariaExpanded, ariaPressed, ariaChecked }: Element): string =>
  `${ariaExpanded} ${ariaPressed} ${ariaChecked}`;
const isSamePlace = (a: PointerEvent, b: PointerEvent): boolean =>
  Math.hypot(a.clientX - b.clientX, a.clientY - b.clientY) <= DOUBLE_CLICK_PX;
function isOver(element: Element, { clientX: x, clientY: y }: MouseEvent): boolean {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  return x >= left && x <= right && y >= top && y <= bottom;
}

/**
 * A double click on a button does what one click does. The second press takes nothing back that the first one has
 * opened or switched, before it was seen, nor presses what has come over the button. Where that has gone, it marks no
 * words and takes no focus.
 */
export function takeDoubleClicksForOne(): () => void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let button: Element | null = null;
  let stateBefore = "";
  let last: PointerEvent | null = null;
  let press: "first" | "again" | "elsewhere" = "first";
  const onPress = (event: PointerEvent) => {
    const isSecond = last !== null && isSamePlace(last, event) && event.timeStamp - last.timeStamp < DOUBLE_CLICK_MS;
    last = event;
    const isElsewhere = button !== null && !event.composedPath().includes(button);
    if (isSecond && button && isOver(button, event) && (isElsewhere || stateOf(button) !== stateBefore)) {
      press = "again";
      event.stopPropagation();
      // The focus stays where it has gone, or a menu would close.
      event.preventDefault();
      return;
    }
    press = isSecond && isElsewhere ? "elsewhere" : "first";
    button = event.target instanceof Element ? event.target.closest("button,[role=menuitem]") : null;
    stateBefore = button ? stateOf(button) : "";
  };
  const onMouseDown = (event: MouseEvent) => {
    if (press === "elsewhere" && event.detail > 1) event.preventDefault();
  };
  const onClick = (event: MouseEvent) => {
    if (press === "again" && event.detail > 0) event.stopPropagation();
  };
  addEventListener("pointerdown", onPress, options);
  addEventListener("mousedown", onMouseDown, options);
  addEventListener("click", onClick, options);
  return () => listening.abort();
}
