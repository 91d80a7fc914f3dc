import type { KeyboardEvent as ReactKeyboardEvent } from "react";

const FIELDS = "input,textarea,[contenteditable]:not([contenteditable=false])";
/** Texts that are there to be read, and not to be written. */
const TEXTS = ".select-text:not([contenteditable])";

type SelectKey = Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "target" | "defaultPrevented" | "preventDefault">;

/**
 * Outside of a text field the browser would select the whole page, and Ctrl+C copy its labels. True when the key was
 * for that.
 */
export function keepPageUnselected(event: SelectKey): boolean {
  const isSelectingAll = (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === "a";
  if (!isSelectingAll || event.defaultPrevented) return false;
  if (event.target instanceof Element && event.target.closest(FIELDS)) return false;
  event.preventDefault();
  return true;
}

/** In a dialog Ctrl+A selects the texts of that dialog alone. */
export function selectOwnTexts(event: ReactKeyboardEvent<HTMLElement>): void {
  if (!keepPageUnselected(event.nativeEvent)) return;
  const texts = [...event.currentTarget.querySelectorAll(TEXTS)];
  const [first, last] = [texts[0], texts.at(-1)];
  if (first && last) getSelection()?.setBaseAndExtent(first, 0, last, last.childNodes.length);
}
