import type { ReactNode } from "react";
import { cn } from "./cn.ts";

/** A form field with its label above and a hint or an error below. */
export const Field = ({
  label,
  hint,
  error,
  className,
  children,
}: {
  label: ReactNode;
  hint?: ReactNode;
  error?: ReactNode;
  className?: string;
  children: ReactNode;
}) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the control is the child that the caller gives
  <label data-slot="field" className={cn("flex min-w-0 flex-col gap-1.5", className)}>
    <span className="font-medium text-[13px]">{label}</span>
    {children}
    {error ? (
      <span role="alert" className="text-danger text-xs">
        {error}
      </span>
    ) : (
      hint && <span className="text-muted-foreground text-xs leading-relaxed">{hint}</span>
    )}
  </label>
);
