/*
 * Puts the Radix dropdown menu into the app's look and decides where the focus goes when a menu
 * closes. DropdownMenuContent remembers whether a pointer or a key was used last, and on closing
 * hands one event to the caller's handler, keepMovedFocus and returnFocusQuietly in turn. Each of
 * them can prevent the default, and the last one gives way if that has happened, so their order
 * matters. Items, checkbox items and submenu triggers share one set of classes, menus and submenus
 * another.
 */
import { Check, ChevronRight } from "lucide-react";
import { DropdownMenu as Primitive } from "radix-ui";
import { type ComponentProps, useRef } from "react";
import { cn } from "./cn.ts";
import { isFocusLost } from "./key-owner.ts";
import { Z_LAYERS } from "./layers.ts";

export const DropdownMenu = Primitive.Root;
export const DropdownMenuTrigger = Primitive.Trigger;
export const DropdownMenuGroup = Primitive.Group;
export const DropdownMenuSub = Primitive.Sub;

const SURFACE =
  "floats min-w-32 overflow-y-auto rounded-2xl border border-border bg-popover/95 p-1 text-popover-foreground text-sm shadow-menu backdrop-blur-md";
/**
 * An icon gets size-4 unless its own class names a size, and it doesn't shrink beside a long
 * label. The wider left padding for data-inset lines an item up with others that have an icon.
 */
const ITEM =
  "relative flex cursor-default select-none items-center gap-1.5 rounded-xl px-2.5 py-1.5 outline-none focus:bg-accent data-disabled:pointer-events-none data-disabled:opacity-50 data-[inset=true]:pl-7 [&_svg:not([class*=size-])]:size-4 [&_svg]:shrink-0";

/** A command that was chosen may have moved the focus on, into a text field for one: there it stays. */
function keepMovedFocus(event: Event) {
  // Opened again at once, a menu has the focus already, and would close without it.
  if (!isFocusLost() && !document.activeElement?.closest("[role=menu][data-state=closed]")) event.preventDefault();
}

/** The focus goes back to the menu's button; whoever works with the mouse needs no ring around that. */
function returnFocusQuietly(event: Event) {
  // Radix labels the menu with the id of its trigger, which is how the button is found without a
  // ref to it. If no element has that id, the function returns and Radix's own handling of the
  // focus stands.
  const menu = event.currentTarget;
  const opener = menu instanceof Element && document.getElementById(menu.getAttribute("aria-labelledby") ?? "");
  if (event.defaultPrevented || !opener) return;
  // Without this Radix would focus the trigger itself, and the options below would have no say.
  event.preventDefault();
  opener.focus({ preventScroll: true, focusVisible: false });
}

export function DropdownMenuContent({
  className,
  align = "start",
  sideOffset = 4,
  style,
  onCloseAutoFocus,
  ...props
}: ComponentProps<typeof Primitive.Content>) {
  // A ref rather than state: it is read when the menu closes, and a change needs no new render.
  const byMouse = useRef(false);
  return (
    <Primitive.Portal>
      <Primitive.Content
        data-slot="dropdown-menu-content"
        data-canvas-no-zoom
        align={align}
        sideOffset={sideOffset}
        collisionPadding={8}
        onPointerUpCapture={() => {
          // The capture phase comes before the handlers of the items, so the flag is set by the
          // time a chosen item closes the menu. Whoever opens the menu with the mouse but presses
          // an arrow key and Enter has false here and gets the usual focus ring back.
          byMouse.current = true;
        }}
        onKeyDownCapture={() => {
          byMouse.current = false;
        }}
        onCloseAutoFocus={(event) => {
          // The caller comes first, so that a focus it moves is seen by keepMovedFocus, and a
          // default it prevents is respected by returnFocusQuietly. After a key the last step is
          // left out, and Radix focuses the trigger unless the default was prevented.
          onCloseAutoFocus?.(event);
          keepMovedFocus(event);
          if (byMouse.current) returnFocusQuietly(event);
        }}
        className={cn(
          "max-h-(--radix-dropdown-menu-content-available-height) w-(--radix-dropdown-menu-trigger-width) origin-(--radix-dropdown-menu-content-transform-origin)",
          SURFACE,
          className,
        )}
        style={{ zIndex: Z_LAYERS.dropdown, ...style }}
        {...props}
      />
    </Primitive.Portal>
  );
}

/**
 * Takes onClick out of the props, so that the spread at the end can't replace the guard against a
 * closing menu. Preventing the default there also keeps Radix from calling onSelect, since it
 * skips its own selection for such a click.
 */
export function DropdownMenuItem({
  className,
  inset,
  variant = "default",
  onClick,
  ...props
}: ComponentProps<typeof Primitive.Item> & { inset?: boolean; variant?: "default" | "destructive" }) {
  return (
    <Primitive.Item
      data-slot="dropdown-menu-item"
      data-variant={variant}
      data-inset={inset}
      className={cn(
        ITEM,
        "data-[variant=destructive]:text-destructive data-[variant=destructive]:focus:bg-destructive/10 dark:data-[variant=destructive]:focus:bg-destructive/20",
        className,
      )}
      onClick={(event) => {
        // A menu that goes takes the second press of a double click, too: its command is carried out already.
        if (event.currentTarget.closest("[role=menu]")?.matches("[data-state=closed]")) event.preventDefault();
        else onClick?.(event);
      }}
      {...props}
    />
  );
}

/**
 * The check mark is rendered while the item is checked and stands absolutely at the right; pr-8
 * keeps that place free, so the label doesn't shift when it comes and goes.
 */
export const DropdownMenuCheckboxItem = ({
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.CheckboxItem>) => (
  <Primitive.CheckboxItem data-slot="dropdown-menu-checkbox-item" className={cn(ITEM, "pr-8", className)} {...props}>
    {children}
    <Primitive.ItemIndicator className="absolute right-2">
      <Check aria-hidden />
    </Primitive.ItemIndicator>
  </Primitive.CheckboxItem>
);

/**
 * The open state keeps its background because the focus, which colours the row otherwise, moves on
 * into the submenu.
 */
export const DropdownMenuSubTrigger = ({
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.SubTrigger>) => (
  <Primitive.SubTrigger
    data-slot="dropdown-menu-sub-trigger"
    className={cn(ITEM, "data-[state=open]:bg-accent", className)}
    {...props}
  >
    {children}
    <ChevronRight className="ml-auto text-muted-foreground" aria-hidden />
  </Primitive.SubTrigger>
);

/**
 * Has a portal of its own, as the menu around it scrolls its overflow and would cut off a submenu
 * rendered inside.
 */
export const DropdownMenuSubContent = ({ className, style, ...props }: ComponentProps<typeof Primitive.SubContent>) => (
  <Primitive.Portal>
    <Primitive.SubContent
      data-slot="dropdown-menu-sub-content"
      data-canvas-no-zoom
      className={cn("max-h-72 max-w-64", SURFACE, className)}
      style={{ zIndex: Z_LAYERS.dropdown, ...style }}
      {...props}
    />
  </Primitive.Portal>
);

export const DropdownMenuSeparator = ({ className, ...props }: ComponentProps<typeof Primitive.Separator>) => (
  <Primitive.Separator className={cn("mx-2 my-1 h-px bg-border", className)} {...props} />
);
export const DropdownMenuLabel = ({ className, ...props }: ComponentProps<typeof Primitive.Label>) => (
  <Primitive.Label className={cn("px-2.5 pt-1.5 pb-1 text-muted-foreground text-xs", className)} {...props} />
);
