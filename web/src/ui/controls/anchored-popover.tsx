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
import { Z_LAYERS } from "./layers.ts";
import { type PopoverPlacement, popoverBox } from "./popover-placement.ts";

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
  const [anchor, setAnchor] = useState<DOMRect | null>(null);
  const close = useRef(onOpenChange);
  useLayoutEffect(() => {
    close.current = onOpenChange;
  });

  useLayoutEffect(() => {
    if (!open) return setAnchor(null);
    const measure = () => setAnchor(anchorRef.current?.getBoundingClientRect() ?? null);
    measure();
    addEventListener("resize", measure);
    addEventListener("scroll", measure, true);
    return () => {
      removeEventListener("resize", measure);
      removeEventListener("scroll", measure, true);
    };
  }, [open, anchorRef]);

  // Whoever worked in the panel with the keys goes on at its anchor.
  useLayoutEffect(() => {
    if (open || !hadFocus.current) return;
    hadFocus.current = false;
    if (document.activeElement === document.body) anchorRef.current?.focus({ preventScroll: true });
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
      if (event.key !== "Escape" || event.isComposing) return;
      if ([...document.querySelectorAll(LAYERS_ABOVE)].some((layer) => isAbove(panelRef.current, layer))) return;
      // One press closes one layer: neither the dialog below nor the canvas hears of it.
      event.stopPropagation();
      leave();
    };
    addEventListener("pointerdown", onPointerDown, true);
    addEventListener("keydown", onKeyDown, true);
    return () => {
      removeEventListener("pointerdown", onPointerDown, true);
      removeEventListener("keydown", onKeyDown, true);
    };
  }, [open, anchorRef]);

  if (!open || !anchor) return null;
  const { maxHeight, ...box } = popoverBox(placement, anchor, width, { w: innerWidth, h: innerHeight });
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
      style={{ ...box, maxHeight, width, padding, zIndex: z }}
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

/** Layers are drawn in the order in which they opened. */
const isAbove = (panel: Element | null, layer: Element | null) =>
  !!panel && !!layer && (panel.compareDocumentPosition(layer) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;

function trapTab(event: ReactKeyboardEvent, panel: HTMLElement | null) {
  if (event.key !== "Tab" || !panel) return;
  const items = [...panel.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (item) => !item.hasAttribute("disabled") && item.tabIndex !== -1,
  );
  const first = items[0];
  const last = items.at(-1);
  if (!first || !last) return;
  const focused = document.activeElement;
  if (event.shiftKey ? focused === first : focused === last || !panel.contains(focused)) {
    event.preventDefault();
    (event.shiftKey ? last : first).focus();
  }
}
