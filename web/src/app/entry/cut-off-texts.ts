const CUT_OFF = ".truncate, [class*=line-clamp-]";

/** Lets the pointer read what has no room: a text that is cut off shows the whole as its tooltip. */
export function showCutOffTexts(): () => void {
  const told = new WeakSet<Element>();
  const show = ({ target }: PointerEvent) => {
    const text = target instanceof Element ? target.closest<HTMLElement>(CUT_OFF) : null;
    const named = text?.closest("[title]");
    // What has a tooltip of its own keeps it.
    if (!text || (named && !told.has(named))) return;
    const isCutOff = text.scrollWidth > text.clientWidth || text.scrollHeight > text.clientHeight + 1;
    if (isCutOff) {
      text.title = text.textContent;
      told.add(text);
    } else text.removeAttribute("title");
  };
  document.addEventListener("pointerover", show, { passive: true });
  return () => document.removeEventListener("pointerover", show);
}
