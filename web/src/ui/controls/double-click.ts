/** Browsers take two presses for a double click when no more than this lies between them. */
const DOUBLE_CLICK_MS = 500;

const stateOf = ({ ariaExpanded, ariaPressed, ariaChecked }: Element): string =>
  `${ariaExpanded} ${ariaPressed} ${ariaChecked}`;
function isOver(element: Element, { clientX: x, clientY: y }: MouseEvent): boolean {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  return x >= left && x <= right && y >= top && y <= bottom;
}

/**
 * A double click on a button does what one click does. The second press takes nothing back that the first one has
 * opened or switched, before it was seen; nor does it mark words, or take the focus, where the button has gone.
 */
export function takeDoubleClicksForOne(): () => void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let button: Element | null = null;
  let stateBefore = "";
  let pressedAt = 0;
  let press: "first" | "again" | "elsewhere" = "first";
  const onPress = (event: PointerEvent) => {
    const { target, timeStamp } = event;
    const isQuick = timeStamp - pressedAt < DOUBLE_CLICK_MS;
    pressedAt = timeStamp;
    // By its place: beneath an open menu nothing is a target.
    if (isQuick && button && stateOf(button) !== stateBefore && isOver(button, event)) {
      press = "again";
      event.stopPropagation();
      // The focus stays where it has gone, or a menu would close.
      event.preventDefault();
      return;
    }
    press = isQuick && button && !event.composedPath().includes(button) ? "elsewhere" : "first";
    button = target instanceof Element ? target.closest("button,[role=menuitem]") : null;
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
