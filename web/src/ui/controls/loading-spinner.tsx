/*
 * Draws a spinning icon hidden from screen readers; className adds further classes.
 */
import { LoaderCircle } from "lucide-react";
import { cn } from "./cn.ts";

export const LoadingSpinner = ({ className }: { className?: string }) => (
  <LoaderCircle className={cn("size-4 shrink-0 animate-spin text-muted-foreground", className)} aria-hidden />
);
