/*
 * Draws the application's button and lends its look to elements that aren't buttons. A variant
 * gives the colours and a size the measures; buttonClass joins one of each with the shared base
 * and the focus ring, and Button adds the caller's classes and the loading state.
 */
import { LoaderCircle } from "lucide-react";
import type { ComponentProps } from "react";
import { cn } from "./cn.ts";
import { FOCUS_RING } from "./focus.ts";

const VARIANTS = {
  default: "bg-primary text-primary-foreground hover:bg-primary/88 active:bg-primary/80",
  outline: "border border-input bg-transparent hover:bg-item-hover active:bg-item-active",
  secondary: "bg-item-hover hover:bg-item-active active:bg-item-active-hover",
  ghost: "hover:bg-item-hover active:bg-item-active aria-expanded:bg-item-hover",
  destructive: "bg-destructive text-destructive-foreground hover:bg-destructive/88 active:bg-destructive/80",
  link: "text-foreground underline-offset-4 hover:underline",
} as const;

const SIZES = {
  default: "h-8 gap-1.5 rounded-lg px-3 text-sm",
  sm: "h-7 gap-1 rounded-[7px] px-2.5 text-[13px]",
  lg: "h-10 gap-2 rounded-[10px] px-4 text-sm",
  icon: "size-8 rounded-lg",
  "icon-sm": "size-7 rounded-[7px]",
} as const;

/**
 * Taken from the keys of the table, so a new entry there can be used by callers at once.
 */
export type ButtonVariant = keyof typeof VARIANTS;
export interface ButtonProps extends ComponentProps<"button"> {
  variant?: ButtonVariant;
  size?: keyof typeof SIZES;
  /** Shows a spinner in front of the text and takes no presses. */
  loading?: boolean;
}

/** The look of a button, for links that act as one. */
export const buttonClass = (variant: ButtonVariant = "default", size: keyof typeof SIZES = "default") =>
  cn(
    "inline-flex shrink-0 select-none items-center justify-center whitespace-nowrap font-medium transition-colors disabled:pointer-events-none disabled:opacity-50 [&_svg:not([class*=size-])]:size-4 [&_svg]:shrink-0",
    FOCUS_RING,
    VARIANTS[variant],
    SIZES[size],
  );

/**
 * `loading` and `disabled` are taken out of the props because either one blocks the button:
 * loading with disabled={false} still gives a disabled element. An omitted variant or size arrives
 * as undefined, which lets the defaults of buttonClass apply. The remaining props are spread last,
 * so a caller can replace type="button", which otherwise keeps a press from submitting a
 * surrounding form.
 */
export function Button({ variant, size, loading, disabled, className, children, ...props }: ButtonProps) {
  return (
    <button
      type="button"
      data-slot="button"
      aria-busy={loading || undefined}
      disabled={disabled || loading}
      className={cn(buttonClass(variant, size), className)}
      {...props}
    >
      {loading && <LoaderCircle className="animate-spin" aria-hidden />}
      {children}
    </button>
  );
}
