import {
  type KeyboardEvent as ReactKeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { cn } from "./cn.ts";
import { isFocusLost } from "./key-owner.ts";
import { Z_LAYERS } from "./layers.ts";
import { type PopoverBox, type PopoverPlacement, popoverBox } from "./popover-placement.ts";

const FOCUSABLE = "button,a[href],input,select,textarea,[tabindex]:not([tabindex='-1'])";
/** What can open from inside a popover and is drawn outside of it. */
const LAYERS_ABOVE =
  "[data-radix-popper-content-wrapper],[data-slot=select-content],[data-slot=anchored-popover],[role=dialog],[role=alertdialog]";

export interface AnchoredPopoverProps {
  open: boolean;
  anchorRef: RefObject<HTMLElement | null>;
  placement?: PopoverPlacement;
  width?: number;
  padding?: number;
  z?: number;
  variant?: "canvas" | "page";
  className?: string;
  ariaLabel?: string;
  onOpenChange: (open: boolean) => void;
  children: ReactNode;
}

/** A panel that hangs from an element of the canvas or a composer and stays with it. */
export function AnchoredPopover({
  open,
  anchorRef,
  placement = "topLeft",
  width = 356,
  padding = 18,
  z = Z_LAYERS.canvasOverlay,
  variant = "canvas",
  className,
  ariaLabel,
  onOpenChange,
  children,
}: AnchoredPopoverProps) {
  const panelRef = useRef<HTMLDivElement>(null);
  const hadFocus = useRef(false);
  const [place, setPlace] = useState<PopoverBox | null>(null);
  const close = useRef(onOpenChange);
  useLayoutEffect(() => {
    close.current = onOpenChange;
  });

  // The canvas moves its nodes without a word to anybody, and a prompt pushes down what stands below it.
  useLayoutEffect(() => {
    if (!open) return setPlace(null);
    let frame = 0;
    const follow = () => {
      const next = placeAt(anchorRef.current, placement, width);
      setPlace((last) => (last && next && isSamePlace(last, next) ? last : next));
      frame = requestAnimationFrame(follow);
    };
    follow();
    return () => cancelAnimationFrame(frame);
  }, [open, anchorRef, placement, width]);

  // Whoever worked in the panel with the keys goes on at its anchor.
  useLayoutEffect(() => {
    if (open || !hadFocus.current) return;
    hadFocus.current = false;
    if (isFocusLost()) anchorRef.current?.focus({ preventScroll: true });
  }, [open, anchorRef]);

  useEffect(() => {
    if (!open) return;
    const leave = () => {
      const focused = document.activeElement;
      if (focused instanceof HTMLElement && panelRef.current?.contains(focused)) focused.blur();
      close.current(false);
    };
    const onPointerDown = ({ target }: PointerEvent) => {
      if (!(target instanceof Element)) return;
      if (anchorRef.current?.contains(target) || panelRef.current?.contains(target)) return;
      if (isAbove(panelRef.current, target.closest(LAYERS_ABOVE))) return;
      leave();
      hadFocus.current = false;
    };
    const onKeyDown = (event: KeyboardEvent) => {
      // The panel stands at the end of the page: from its button, Tab would lead past it.
      if (event.key === "Tab" && !event.shiftKey && anchorRef.current?.contains(openButton())) {
        const [first] = focusableIn(panelRef.current);
        if (first) event.preventDefault();
        first?.focus();
      }
      if (event.key !== "Escape" || event.isComposing) return;
      if ([...document.querySelectorAll(LAYERS_ABOVE)].some((layer) => isAbove(panelRef.current, layer))) return;
      // One press closes one layer: neither the dialog below nor the canvas hears of it.
      event.stopPropagation();
      dropCustomNumber(panelRef.current);
      leave();
    };
    addEventListener("pointerdown", onPointerDown, true);
    addEventListener("keydown", onKeyDown, true);
    return () => {
      removeEventListener("pointerdown", onPointerDown, true);
      removeEventListener("keydown", onKeyDown, true);
    };
  }, [open, anchorRef]);

  if (!open || !place) return null;
  const stop = (event: { stopPropagation(): void }) => event.stopPropagation();
  return createPortal(
    <div
      ref={panelRef}
      role="dialog"
      aria-label={ariaLabel}
      data-canvas-no-zoom
      data-slot="anchored-popover"
      data-variant={variant}
      className={cn(
        "pointer-events-auto fixed overflow-y-auto rounded-[18px] border text-sm shadow-overlay",
        variant === "canvas"
          ? "border-(--canvas-border) bg-(--canvas-surface) text-(--canvas-text) backdrop-blur-[8px]"
          : "border-border bg-popover text-foreground",
        className,
      )}
      style={{ ...place, width, padding, zIndex: z }}
      onPointerDown={stop}
      onMouseDown={stop}
      onClick={stop}
      onKeyDown={(event) => trapTab(event, panelRef.current)}
      onFocus={() => {
        hadFocus.current = true;
      }}
    >
      {children}
    </div>,
    // A dialog's focus trap takes the focus from everything outside of it.
    anchorRef.current?.closest("[data-slot=dialog-content]") ?? document.body,
  );
}

/** Beside its anchor, and clear of the whole row or block that the anchor names as its own. */
function placeAt(anchor: HTMLElement | null, placement: PopoverPlacement, width: number): PopoverBox | null {
  if (!anchor) return null;
  const { left, right, width: anchorWidth } = anchor.getBoundingClientRect();
  const { top, bottom } = (anchor.closest("[data-popover-clear]") ?? anchor).getBoundingClientRect();
  return popoverBox(placement, { left, right, width: anchorWidth, top, bottom }, width, {
    w: innerWidth,
    h: innerHeight,
  });
}
const isSamePlace = (a: PopoverBox, b: PopoverBox) =>
  a.left === b.left && a.top === b.top && a.bottom === b.bottom && a.maxHeight === b.maxHeight;

/** Leaving the field takes over what was typed into it; nothing typed changes nothing. */
function dropCustomNumber(panel: HTMLElement | null) {
  const field = panel?.querySelector<HTMLInputElement>("[data-slot=numeric-choice-grid] input");
  if (field) field.value = "";
}

/** Layers are drawn in the order in which they opened. */
const isAbove = (panel: Element | null, layer: Element | null) =>
  !!panel && !!layer && (panel.compareDocumentPosition(layer) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;

const openButton = () => document.activeElement?.closest("button[aria-expanded=true]") ?? null;

const focusableIn = (panel: HTMLElement | null): HTMLElement[] =>
  [...(panel?.querySelectorAll<HTMLElement>(FOCUSABLE) ?? [])].filter(
    (item) => !item.hasAttribute("disabled") && item.tabIndex !== -1,
  );

function trapTab(event: ReactKeyboardEvent, panel: HTMLElement | null) {
  if (event.key !== "Tab" || !panel) return;
  const items = focusableIn(panel);
  const first = items[0];
  const last = items.at(-1);
  if (!first || !last) return;
  const focused = document.activeElement;
  if (event.shiftKey ? focused === first : focused === last || !panel.contains(focused)) {
    event.preventDefault();
    (event.shiftKey ? last : first).focus();
  }
}
