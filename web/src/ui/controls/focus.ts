/** The look of every control that has the keyboard's focus. */
export const FOCUS_RING =
  "outline-none focus-visible:ring-2 focus-visible:ring-ring focus-visible:ring-offset-1 focus-visible:ring-offset-background";

/** Text fields and select triggers: outline, focus, invalid and disabled states. */
export const FIELD =
  "border border-input bg-card/60 text-foreground outline-none transition-colors placeholder:text-muted-foreground hover:border-ring focus-visible:border-ring focus-visible:ring-2 focus-visible:ring-ring/40 aria-invalid:border-destructive aria-invalid:ring-2 aria-invalid:ring-destructive/25 disabled:cursor-not-allowed disabled:opacity-50 disabled:hover:border-input";
