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
  let first: string | undefined;
  const onClick = ({ detail, target }: MouseEvent) => {
    if (detail === 1) first = placeOf(target);
  };
  const onDoubleClick = (event: MouseEvent) => {
    const place = placeOf(event.target);
    if (place !== undefined && place !== first) event.stopPropagation();
  };
  addEventListener("click", onClick, options);
  addEventListener("dblclick", onDoubleClick, options);
  return () => listening.abort();
}
