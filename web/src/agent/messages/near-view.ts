/** How far beyond the view things are drawn, in pixels. */
const AHEAD = 1500;
/** Drawn together they take a few dozen megabytes. */
const MOST = 24;

/** What the user has selected, opened or is pressing in there would be lost. */
function isInUse(place: Element): boolean {
  const selection = getSelection();
  return (
    place.contains(document.activeElement) ||
    place.querySelector("[aria-expanded=true]") !== null ||
    (selection?.isCollapsed === false && selection.containsNode(place, true))
  );
}

export interface NearView {
  /** Tells whenever what stands in the place is to be drawn or given back. */
  watch(place: Element, draw: (isDrawn: boolean) => void): () => void;
}

/**
 * Of a long list only what is near the view is drawn, and what was there lately. With each frame one place more, the
 * nearest first, and one less: several at once would hold the hand that scrolls.
 */
export function createNearView(): NearView {
  const places = new Map<Element, (isDrawn: boolean) => void>();
  const drawn = new Set<Element>();
  const near = new Set<Element>();
  let box: Element | null = null;
  let observer: IntersectionObserver | null = null;
  let isPlanned = false;

  const nearestFirst = (some: Iterable<Element>) => {
    const { top = 0, height = 0 } = box?.getBoundingClientRect() ?? {};
    const middle = top + height / 2;
    const way = (place: Element) => {
      const { top: from, bottom: to } = place.getBoundingClientRect();
      return Math.max(from - middle, middle - to, 0);
    };
    return [...some].map((place) => ({ place, way: way(place) })).sort((a, b) => a.way - b.way);
  };
  const change = (place: Element, isDrawn: boolean) => {
    drawn[isDrawn ? "add" : "delete"](place);
    places.get(place)?.(isDrawn);
  };
  const step = () => {
    isPlanned = false;
    const next = nearestFirst(near).find(({ place }) => !drawn.has(place));
    if (next) change(next.place, true);
    const spare = drawn.size > MOST && nearestFirst(drawn).findLast(({ place }) => !near.has(place) && !isInUse(place));
    if (spare) change(spare.place, false);
    if (next || spare) plan();
  };
  const plan = () => {
    if (!isPlanned) requestAnimationFrame(step);
    isPlanned = true;
  };

  return {
    watch(place, draw) {
      box ??= place.closest(".overflow-y-auto");
      observer ??= new IntersectionObserver(
        (entries) => {
          for (const { target, isIntersecting } of entries) near[isIntersecting ? "add" : "delete"](target);
          plan();
        },
        { root: box, rootMargin: `${AHEAD}px 0px` },
      );
      places.set(place, draw);
      if (place.hasChildNodes()) drawn.add(place);
      observer.observe(place);
      return () => {
        observer?.unobserve(place);
        for (const all of [places, drawn, near]) all.delete(place);
      };
    },
  };
}
