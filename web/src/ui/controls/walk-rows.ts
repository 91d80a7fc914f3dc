import type { KeyboardEvent } from "react";

/** For a list with a search field above it: the arrow keys walk from the field through all `[data-row]` and back. */
export function walkRows(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step) return;
  event.preventDefault();
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>("[data-row]:not(:disabled)")];
  const next = rows[rows.indexOf(document.activeElement as HTMLElement) + step];
  if (next) next.focus();
  else if (step < 0) event.currentTarget.querySelector("input")?.focus();
}
