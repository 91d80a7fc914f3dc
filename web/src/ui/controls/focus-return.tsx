import { type RefObject, useRef, useState } from "react";
import { isFocusLost } from "./key-owner.ts";

interface Opener {
  element: Element | null;
  /** Whether it was opened by a key. Else the button gets no ring, and the canvas may have the keys again. */
  focusVisible: boolean;
}

/** What has the focus; for an entry of a menu, which is about to go, the button that opened the menu. */
function focusedNow(): Opener {
  const { activeElement } = document;
  const opener = activeElement?.closest("[role=menu]")?.getAttribute("aria-labelledby");
  return {
    element: opener ? document.getElementById(opener) : activeElement,
    focusVisible: activeElement?.matches(":focus-visible") ?? false,
  };
}

/** Stands in the content of a dialog: it is drawn before a field in there can take the focus. */
export function FocusMemory({ openedFrom }: { openedFrom: RefObject<Opener | null> }) {
  useState(() => {
    openedFrom.current = focusedNow();
  });
  return null;
}

/**
 * Gives the focus back to where it was before a dialog opened. The primitive knows only a trigger of its own, and
 * most dialogs have none: whoever works with the keys would start again at the top of the page.
 */
export function useFocusReturn(onCloseAutoFocus?: (event: Event) => void) {
  const openedFrom = useRef<Opener>(null);
  const giveFocusBack = (event: Event) => {
    onCloseAutoFocus?.(event);
    const { element: from, focusVisible } = openedFrom.current ?? {};
    // What was chosen in the dialog may have moved the focus on: there it stays.
    const isLost = isFocusLost() || document.activeElement?.matches("[role=dialog]");
    if (event.defaultPrevented || !isLost || !(from instanceof HTMLElement && from.isConnected)) return;
    event.preventDefault();
    from.focus({ preventScroll: true, focusVisible });
  };
  return { openedFrom, giveFocusBack };
}
