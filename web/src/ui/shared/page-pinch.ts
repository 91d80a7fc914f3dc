/**
 * Whether two fingers bring the page back to its size. A document in a node keeps them to itself, and the browser enlarges
 * the page around it: then the way back is open everywhere.
 */
export const shrinksPage = ({ ctrlKey, deltaY }: WheelEvent): boolean =>
  ctrlKey && deltaY > 0 && (visualViewport?.scale ?? 1) > 1;
