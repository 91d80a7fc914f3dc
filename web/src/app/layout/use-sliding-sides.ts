import { useEffect, useLayoutEffect, useRef } from "react";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";

const SLIDE = { duration: 300, easing: "cubic-bezier(0.22, 1, 0.36, 1)" };

/** The agent's dock and the page beside it. When they change sides, both slide from where they were. */
export function useSlidingSides() {
  const dock = useRef<HTMLDivElement>(null);
  const page = useRef<HTMLElement>(null);
  const before = useRef<[element: HTMLElement, left: number][]>([]);
  const slides = useRef<Animation[]>([]);
  const side = useAiConfigStore((state) => state.config.chatPanelSide);

  // The store tells of the change before anything is drawn anew.
  useEffect(
    () =>
      useAiConfigStore.subscribe(({ config }, { config: last }) => {
        if (config.chatPanelSide === last.chatPanelSide) return;
        before.current = [dock.current, page.current]
          .filter((element) => element !== null)
          .map((element) => [element, element.getBoundingClientRect().left]);
      }),
    [],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: only another side moves them.
  useLayoutEffect(() => {
    for (const slide of slides.current) slide.cancel();
    slides.current = before.current.map(([element, left]) => {
      const way = left - element.getBoundingClientRect().left;
      return element.animate([{ translate: `${way}px` }, { translate: "0" }], SLIDE);
    });
    before.current = [];
  }, [side]);
  return { dock, page };
}
