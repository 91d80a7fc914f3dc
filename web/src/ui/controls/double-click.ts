/** Browsers take two presses for a double click when no more than this lies between them. */
const DOUBLE_CLICK_MS = 500;

const stateOf = ({ ariaExpanded, ariaPressed }: Element): string => `${ariaExpanded} ${ariaPressed}`;

/**
 * A double click on a button that opens something, or switches it on or off, does what one click does: the second press
 * would take that back before it was seen.
 */
export function switchOnceByDoubleClick(): () => void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let button: Element | null = null;
  let stateBefore = "";
  let pressedAt = 0;
  let isSecond = false;
  const onPress = (event: PointerEvent) => {
    const { target, timeStamp, clientX: x, clientY: y } = event;
    const { left, top, right, bottom } = button?.getBoundingClientRect() ?? new DOMRect();
    // By its place: beneath an open menu nothing is a target.
    const isThere = x >= left && x <= right && y >= top && y <= bottom;
    isSecond = timeStamp - pressedAt < DOUBLE_CLICK_MS && isThere && !!button && stateOf(button) !== stateBefore;
    pressedAt = timeStamp;
    if (!isSecond) {
      button = target instanceof Element ? target.closest("button:is([aria-expanded],[aria-pressed])") : null;
      stateBefore = button ? stateOf(button) : "";
      return;
    }
    event.stopPropagation();
    // The focus stays where it has gone, or a menu would close.
    event.preventDefault();
  };
  const onClick = (event: MouseEvent) => {
    if (isSecond && event.detail > 0) event.stopPropagation();
  };
  addEventListener("pointerdown", onPress, options);
  addEventListener("click", onClick, options);
  return () => listening.abort();
}
