/*
 * Dresses the parts of the Radix select and joins them into `OptionSelect` for the common case of
 * a plain list. The parts can also be put together by hand when groups, labels or another position
 * are needed. Open state, keyboard handling and the choice stay with the primitive; the code here
 * adds styles, icons and the layer.
 */
import { Check, ChevronDown, ChevronUp } from "lucide-react";
import { Select as Primitive } from "radix-ui";
import type { ComponentProps, ReactNode } from "react";
import { cn } from "./cn.ts";
import { FIELD } from "./focus.ts";
import { Z_LAYERS } from "./layers.ts";

export const Select = (props: ComponentProps<typeof Primitive.Root>) => (
  <Primitive.Root data-slot="select" {...props} />
);
export const SelectGroup = Primitive.Group;
/**
 * The trigger's classes look for this `data-slot` among its children to cut a long value to one
 * line, so the two have to change together.
 */
export const SelectValue = (props: ComponentProps<typeof Primitive.Value>) => (
  <Primitive.Value data-slot="select-value" {...props} />
);

/**
 * `size` is not passed on as a prop but written to `data-size`, which the `data-[size=sm]` classes
 * read. An undefined `size` falls back to the default, so wrappers can hand theirs on unchecked.
 */
export function SelectTrigger({
  className,
  size = "default",
  hideChevron = false,
  children,
  ...props
}: ComponentProps<typeof Primitive.Trigger> & { size?: "default" | "sm"; hideChevron?: boolean }) {
  return (
    <Primitive.Trigger
      data-slot="select-trigger"
      data-size={size}
      className={cn(
        "flex h-8 w-fit min-w-0 items-center justify-between gap-2 rounded-lg px-3 text-left text-sm data-[size=sm]:h-7 data-[size=sm]:rounded-[7px] data-[size=sm]:px-2.5 data-[size=sm]:text-[13px] data-placeholder:text-muted-foreground *:data-[slot=select-value]:line-clamp-1 *:data-[slot=select-value]:min-w-0",
        FIELD,
        className,
      )}
      {...props}
    >
      {children}
      {!hideChevron && (
        <ChevronDown className="canvas-select-chevron size-4 shrink-0 text-muted-foreground" aria-hidden />
      )}
    </Primitive.Trigger>
  );
}

/**
 * Opens over the trigger by default, with the chosen item lying on it. With `popper` it hangs
 * beside the trigger instead, and only then do `align` and `sideOffset` have an effect in Radix.
 */
export function SelectContent({
  className,
  position = "item-aligned",
  align = "center",
  sideOffset = 4,
  style,
  children,
  ...props
}: ComponentProps<typeof Primitive.Content>) {
  // Decides on height and width. A popper list is at most 288px high and shrinks with the room
  // there is: 200px of room gives 200px, 500px still gives 288px. It is also at least as wide as
  // its trigger.
  const popper = position === "popper";
  return (
    <Primitive.Portal>
      <Primitive.Content
        data-slot="select-content"
        data-align-trigger={!popper}
        data-canvas-no-zoom
        position={position}
        align={align}
        sideOffset={sideOffset}
        className={cn(
          "relative min-w-36 overflow-hidden rounded-2xl border border-border bg-popover text-popover-foreground shadow-menu",
          popper
            ? "floats max-h-[min(var(--radix-select-content-available-height),288px)] origin-(--radix-select-content-transform-origin)"
            : "max-h-72",
          className,
        )}
        style={{ zIndex: Z_LAYERS.dropdown, ...style }}
        {...props}
      >
        <Primitive.ScrollUpButton data-slot="select-scroll-up-button" className="flex justify-center py-1">
          <ChevronUp className="size-4" aria-hidden />
        </Primitive.ScrollUpButton>
        <Primitive.Viewport className={cn("p-1", popper && "min-w-(--radix-select-trigger-width)")}>
          {children}
        </Primitive.Viewport>
        <Primitive.ScrollDownButton data-slot="select-scroll-down-button" className="flex justify-center py-1">
          <ChevronDown className="size-4" aria-hidden />
        </Primitive.ScrollDownButton>
      </Primitive.Content>
    </Primitive.Portal>
  );
}

/**
 * Radix shows the content of `ItemText` in the trigger once the item is chosen. The check mark
 * stays outside of it, or it would turn up there as well; the wide right padding keeps its place
 * free.
 */
export function SelectItem({ className, children, ...props }: ComponentProps<typeof Primitive.Item>) {
  return (
    <Primitive.Item
      data-slot="select-item"
      className={cn(
        "relative flex w-full cursor-default select-none items-center gap-2 rounded-xl py-1.5 pr-8 pl-2.5 text-sm outline-none focus:bg-accent data-disabled:pointer-events-none data-disabled:opacity-50",
        className,
      )}
      {...props}
    >
      <Primitive.ItemText>{children}</Primitive.ItemText>
      <Primitive.ItemIndicator className="absolute right-2">
        <Check className="size-4" aria-hidden />
      </Primitive.ItemIndicator>
    </Primitive.Item>
  );
}

/**
 * Has to stand inside a `SelectGroup`: the Radix label takes the id that names the group from
 * there.
 */
export const SelectLabel = ({ className, ...props }: ComponentProps<typeof Primitive.Label>) => (
  <Primitive.Label
    data-slot="select-label"
    className={cn("px-2.5 pt-2 pb-1 text-muted-foreground text-xs", className)}
    {...props}
  />
);

export interface SelectOption<V extends string> {
  /** Not empty: the primitive keeps the empty text for "nothing chosen". */
  value: V;
  label: ReactNode;
  /**
   * The option stays in the list, greyed out, and can't be chosen.
   */
  disabled?: boolean;
}

/** The usual select over a list of options. */
export function OptionSelect<V extends string>({
  value,
  options,
  onChange,
  placeholder,
  label,
  size,
  disabled,
  className,
}: {
  /**
   * The empty text shows the placeholder. It also keeps the select controlled while nothing is
   * chosen, which undefined would not.
   */
  value: V | "";
  options: readonly SelectOption<V>[];
  /**
   * Radix reports a plain string. The cast to `V` holds because the items are built from `options`
   * alone.
   */
  onChange: (value: V) => void;
  placeholder?: string;
  /** The accessible name. */
  label?: string;
  size?: "default" | "sm";
  disabled?: boolean;
  className?: string;
}) {
  return (
    <Select value={value} onValueChange={(next) => onChange(next as V)} disabled={disabled}>
      <SelectTrigger aria-label={label} size={size} className={className}>
        <SelectValue placeholder={placeholder} />
      </SelectTrigger>
      <SelectContent position="popper" align="start">
        {options.map((option) => (
          <SelectItem key={option.value} value={option.value} disabled={option.disabled}>
            {option.label}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  );
}
