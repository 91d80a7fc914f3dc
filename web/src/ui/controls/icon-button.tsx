/*
 * Draws a square button that shows only an icon and is named by its label. Size and variant pick
 * classes from the tables below, whose keys are also the values that the props allow.
 */
import { LoaderCircle, type LucideIcon } from "lucide-react";
import type { ComponentProps } from "react";
import { cn } from "./cn.ts";
import { FOCUS_RING } from "./focus.ts";

const BOX = { sm: "size-6 rounded-md", md: "size-7 rounded-[7px]", lg: "size-8 rounded-lg" } as const;
const GLYPH = { sm: "size-3.5", md: "size-4", lg: "size-4" } as const;
/**
 * Ghost takes its colours from `--icon-hover` and `--icon-active` where those are set, else from
 * the accent.
 */
const VARIANTS = {
  ghost: "hover:bg-(--icon-hover,var(--accent)) active:bg-(--icon-active,var(--accent))",
  solid: "bg-foreground text-background hover:opacity-90",
  danger: "text-danger hover:bg-danger/10",
} as const;

export interface IconButtonProps extends Omit<ComponentProps<"button">, "children"> {
  icon: LucideIcon;
  /** The accessible label and the tooltip. */
  label: string;
  size?: keyof typeof BOX;
  variant?: keyof typeof VARIANTS;
  loading?: boolean;
}

/**
 * `disabled` and `className` are taken out of the rest so that they combine with the loading state
 * and the classes here. What remains is spread last and wins, so a caller's `type` replaces
 * "button".
 */
export function IconButton({
  icon,
  label,
  size = "md",
  variant = "ghost",
  loading = false,
  disabled,
  className,
  ...props
}: IconButtonProps) {
  const Icon = loading ? LoaderCircle : icon;
  return (
    <button
      type="button"
      data-slot="icon-button"
      aria-label={label}
      title={label}
      disabled={disabled || loading}
      className={cn(
        // The hit area reaches beyond the box that is seen.
        "relative inline-flex shrink-0 items-center justify-center transition-colors after:absolute after:-inset-1 disabled:pointer-events-none disabled:opacity-50",
        FOCUS_RING,
        BOX[size],
        VARIANTS[variant],
        className,
      )}
      {...props}
    >
      <Icon className={cn(GLYPH[size], loading && "animate-spin")} aria-hidden />
    </button>
  );
}
