/*
 * Sets the theme on the root element and returns a function that cancels the frame still pending.
 */
import type { Theme } from "./theme-store.ts";

/** Switches the document without animating its colours. */
export function applyTheme(theme: Theme) {
  const root = document.documentElement;
  root.classList.add("theme-transitioning");
  root.classList.toggle("dark", theme === "dark");
  root.style.colorScheme = theme;
  // The first callback runs before the new colours are painted, so the class that stops
  // transitions goes one frame later.
  let frame = requestAnimationFrame(() => {
    frame = requestAnimationFrame(() => root.classList.remove("theme-transitioning"));
  });
  return () => cancelAnimationFrame(frame);
}
