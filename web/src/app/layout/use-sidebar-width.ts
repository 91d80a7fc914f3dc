import { type PointerEvent, useEffect, useRef, useState } from "react";
import { useMediaQuery } from "../../ui/shared/use-media-query.ts";

export const SIDEBAR_NARROW_QUERY = "(max-width: 820px)";
export const SIDEBAR_HOVER_OUT_MS = 300;

/** When the sidebar is wide: pinned, under the pointer, or with one of its menus open, but never in a narrow window. */
export function useSidebarWidth() {
  const narrow = useMediaQuery(SIDEBAR_NARROW_QUERY);
  const [pinned, setPinned] = useState(false);
  const [hovered, setHovered] = useState(false);
  const [menuOpen, setMenuOpen] = useState(false);
  const bar = useRef<Element>(null);
  const leaving = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(leaving.current), []);
  const leave = () => {
    clearTimeout(leaving.current);
    leaving.current = setTimeout(() => setHovered(false), SIDEBAR_HOVER_OUT_MS);
  };

  return {
    collapsed: narrow || !(pinned || hovered || menuOpen),
    pinned: pinned && !narrow,
    setMenuOpen: (open: boolean) => {
      setMenuOpen(open);
      // A pointer that has gone on to the menu is never told to leave the bar.
      if (!open && !bar.current?.matches(":hover")) leave();
    },
    onPointerEnter: ({ currentTarget }: PointerEvent) => {
      bar.current = currentTarget;
      clearTimeout(leaving.current);
      setHovered(true);
    },
    onPointerLeave: leave,
    togglePinned: () => {
      if (pinned) {
        clearTimeout(leaving.current);
        setHovered(false);
      }
      setPinned(!pinned);
    },
  };
}
