import { type ComponentProps, useRef } from "react";
import { cn } from "../../ui/controls/cn.ts";
import { Dialog, DialogContent } from "../../ui/controls/dialog.tsx";
import { DIALOG_WIDTHS } from "../../ui/controls/layers.ts";

interface EditorDialogProps extends ComponentProps<typeof DialogContent> {
  onClose(): void;
  /** By default the widest of the kit. */
  width?: number;
}

const focus = (target: EventTarget | null) => target instanceof HTMLElement && target.focus({ preventScroll: true });

/** The frame of an editor. It stands at once: what grows can't be measured, and the picture has been there before. */
export function EditorDialog({
  onClose,
  width = DIALOG_WIDTHS.lg,
  className,
  onEscapeKeyDown,
  ...props
}: EditorDialogProps) {
  const isPressed = useRef(false);
  const press = () => {
    isPressed.current = true;
    const listening = new AbortController();
    const release = () => {
      isPressed.current = false;
      listening.abort();
    };
    for (const end of ["pointerup", "pointercancel"]) {
      addEventListener(end, release, { capture: true, signal: listening.signal });
    }
  };
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent
        aria-describedby={undefined}
        data-editor
        className={cn("p-5", className)}
        style={{ maxWidth: width, animation: "none" }}
        onOpenAutoFocus={(event) => {
          // A button that has the focus would take the first Space or Enter.
          event.preventDefault();
          focus(event.currentTarget);
        }}
        onPointerDownCapture={press}
        // It gives the drag up that is going on, and not the whole work.
        onEscapeKeyDown={(event) => {
          if (isPressed.current) event.preventDefault();
          onEscapeKeyDown?.(event);
        }}
        onClick={({ detail, target, currentTarget }) => {
          // A button that the pointer pressed has no use for the keys that follow.
          if (detail > 0 && target instanceof Element && target.closest("button")) focus(currentTarget);
        }}
        {...props}
      />
    </Dialog>
  );
}
