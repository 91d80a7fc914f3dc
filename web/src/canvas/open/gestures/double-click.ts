import { afterDoubleClick } from "../../../ui/controls/double-click.ts";

/**
 * Lets only those double clicks through whose first press was on the same node, or on the bare canvas too. A button may
 * have gone with it, like that which deletes a node, and uncovered another one.
 */
export function listenToDoubleClicks(surface: Element): () => void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  /** The id of the node there, an empty one for the bare canvas, nothing elsewhere. */
  const placeOf = (target: EventTarget | null): string | undefined => {
    if (!(target instanceof Element && surface.contains(target))) return undefined;
    return target.closest<HTMLElement>("[data-node-id]")?.dataset.nodeId ?? "";
  };
  // Not by its click: a node that is drawn anew under the pointer gets none.
  let first: string | undefined;
  let second: string | undefined;
  let stopWaiting = () => {};
  const onPress = ({ target }: PointerEvent) => {
    first = second;
    second = placeOf(target);
    if (!(target instanceof Element && target.matches(".canvas-tile > *"))) return;
    // The whole node takes the place of its simple face, with buttons that nobody has seen yet.
    stopWaiting();
    surface.toggleAttribute("data-unseen", true);
    stopWaiting = afterDoubleClick(() => surface.toggleAttribute("data-unseen", false));
  };
  const onDoubleClick = (event: MouseEvent) => {
    const place = placeOf(event.target);
    if (place !== undefined && place !== first) event.stopPropagation();
  };
  addEventListener("pointerdown", onPress, options);
  addEventListener("dblclick", onDoubleClick, options);
  return () => {
    stopWaiting();
    listening.abort();
  };
}
