/*
 * Puts the Radix dialog parts into the app's look and settles what may close a dialog and where
 * the focus goes. DialogContent renders overlay and frame through a portal and wires focus, Escape
 * and outside presses; the title, description and footer are plain styled parts to put inside it.
 * The caller's onCloseAutoFocus goes into useFocusReturn, and onEscapeKeyDown runs when no input
 * method is composing. The remaining props are spread last, so an onInteractOutside or onKeyDown
 * from the caller takes the place of the built-in one.
 */
import { X } from "lucide-react";
import { Dialog as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { useTranslation } from "../i18n/runtime.ts";
import { buttonClass } from "./button.tsx";
import { cn } from "./cn.ts";
import { isImeComposing } from "./editable/keyboard.ts";
import { FocusMemory, useFocusReturn } from "./focus-return.tsx";
import { Z_LAYERS } from "./layers.ts";
import { selectOwnTexts } from "./select-all.ts";

/** Parts that float above a dialog without belonging to it. */
const FLOATING = "[data-sonner-toaster],[data-slot=anchored-popover]";

export const Dialog = Primitive.Root;
export const DialogTrigger = Primitive.Trigger;
export const DialogClose = Primitive.Close;

export const DIALOG_OVERLAY = "fades dims fixed inset-0";
/** Centred without a transform, so that fixed popovers inside are placed in the window, not in the dialog. */
export const DIALOG_FRAME =
  "floats fixed inset-0 m-auto grid h-fit max-h-[calc(100%-2rem)] w-[calc(100%-2rem)] gap-4 overflow-y-auto rounded-2xl border border-border bg-popover p-4 text-popover-foreground shadow-modal outline-none sm:max-w-sm";

/** For `onOpenAutoFocus` of a dialog that doesn't begin with a field: its first button would stand in a frame. */
export function focusDialog(event: Event): void {
  // Radix would now focus the first element in the dialog that can take it; preventing the default
  // leaves that to the next line.
  event.preventDefault();
  if (event.currentTarget instanceof HTMLElement) event.currentTarget.focus();
}

export function DialogContent({
  className,
  showCloseButton = true,
  style,
  children,
  onCloseAutoFocus,
  onEscapeKeyDown,
  ...props
}: ComponentProps<typeof Primitive.Content> & { showCloseButton?: boolean }) {
  const { t } = useTranslation();
  // The hook gives back a pair: openedFrom goes to FocusMemory inside the content, giveFocusBack
  // is the handler Radix calls on closing. The caller's handler is passed in here because it no
  // longer reaches Radix itself.
  const { openedFrom, giveFocusBack } = useFocusReturn(onCloseAutoFocus);
  return (
    <Primitive.Portal>
      <Primitive.Overlay className={DIALOG_OVERLAY} style={{ zIndex: Z_LAYERS.dialog }} />
      <Primitive.Content
        data-slot="dialog-content"
        data-canvas-no-zoom
        className={cn(DIALOG_FRAME, className)}
        style={{ zIndex: Z_LAYERS.dialog, ...style }}
        onInteractOutside={(event) => {
          // A toast or anchored popover lies outside the content's DOM, so Radix would take a
          // press there as a wish to close. The search by closest also covers an icon or button
          // deep inside such a part.
          if (event.target instanceof Element && event.target.closest(FLOATING)) event.preventDefault();
        }}
        onCloseAutoFocus={giveFocusBack}
        onEscapeKeyDown={(event) => {
          // It takes back the letters that are being composed, not all that was written before them.
          if (isImeComposing(event)) event.preventDefault();
          else onEscapeKeyDown?.(event);
        }}
        onKeyDown={selectOwnTexts}
        {...props}
      >
        <FocusMemory openedFrom={openedFrom} />
        {children}
        {showCloseButton && (
          <Primitive.Close
            data-slot="dialog-close"
            className={cn(buttonClass("ghost", "icon-sm"), "absolute top-2 right-2 text-muted-foreground")}
          >
            <X aria-hidden />
            <span className="sr-only">{t("common.close")}</span>
          </Primitive.Close>
        )}
      </Primitive.Content>
    </Primitive.Portal>
  );
}

/**
 * The padding on the right keeps a long title clear of the close button, which is placed
 * absolutely in that corner.
 */
export const DialogTitle = ({ className, ...props }: ComponentProps<typeof Primitive.Title>) => (
  <Primitive.Title className={cn("pr-8 font-semibold text-[15px] leading-6", className)} {...props} />
);
export const DialogDescription = ({ className, ...props }: ComponentProps<typeof Primitive.Description>) => (
  <Primitive.Description className={cn("text-muted-foreground text-sm", className)} {...props} />
);
export const DialogFooter = ({ className, ...props }: ComponentProps<"div">) => (
  <div data-slot="dialog-footer" className={cn("flex justify-end gap-2 pt-1", className)} {...props} />
);
