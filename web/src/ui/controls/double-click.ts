/** Browsers take two presses for a double click when no more than this lies between them. */
const DOUBLE_CLICK_MS = 500;

/** A double click on a button opens what one click opens: its second press would close that before it was seen. */
export function openByDoubleClick(): () => void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let opener: Element | null = null;
  let pressedAt = 0;
  let isSecond = false;
  const onPress = (event: PointerEvent) => {
    const { target, timeStamp, clientX: x, clientY: y } = event;
    const { left, top, right, bottom } = opener?.getBoundingClientRect() ?? new DOMRect();
    // By its place: beneath an open menu nothing is a target.
    const isThere = x >= left && x <= right && y >= top && y <= bottom;
    isSecond = timeStamp - pressedAt < DOUBLE_CLICK_MS && opener?.ariaExpanded === "true" && isThere;
    pressedAt = timeStamp;
    if (!isSecond) {
      opener = target instanceof Element ? target.closest("button[aria-expanded=false]") : null;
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
