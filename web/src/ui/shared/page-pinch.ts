/**
 * Whether two fingers bring the page back to its size. A document in a node keeps them to itself, and the browser enlarges
 * the page around it: then the way back is open everywhere.
 * What the browser has begun with one movement of the hand it ends by itself.
 */
export const shrinksPage = ({ ctrlKey, deltaY, cancelable }: WheelEvent): boolean =>
  ctrlKey && (!cancelable || (deltaY > 0 && (visualViewport?.scale ?? 1) > 1));
