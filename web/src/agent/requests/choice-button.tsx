/*
 * Draws one option of a question as a button with a letter or a tick, a label and an optional
 * description. It keeps no state: the caller passes `checked` and changes it through `onClick`,
 * and the colours of a chosen option follow from `aria-checked`.
 */
import { Check } from "lucide-react";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";

export interface ChoiceButtonProps {
  /**
   * Becomes the ARIA role as it stands. A chosen checkbox trades its letter for a tick, while a
   * chosen radio keeps the letter.
   */
  type: "radio" | "checkbox";
  /** Its place among the others: the first one is "A". */
  index: number;
  label: string;
  description?: string;
  checked: boolean;
  disabled: boolean;
  onClick: () => void;
}

/**
 * The letter is counted from the code of "A": 65 + 2 gives "C", so indexes 0 to 25 cover A to Z.
 */
export function ChoiceButton({ type, index, label, description, checked, disabled, onClick }: ChoiceButtonProps) {
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: both roles can be checked.
    <button
      type="button"
      role={type}
      aria-checked={checked}
      disabled={disabled}
      onClick={onClick}
      className={cn(
        "group flex w-full items-start gap-2.5 rounded-lg border border-border px-2.5 py-1.5 text-left transition-colors hover:bg-item-hover disabled:pointer-events-none disabled:opacity-60 aria-checked:border-foreground aria-checked:bg-foreground aria-checked:text-background",
        FOCUS_RING,
      )}
    >
      <span className="mt-px flex size-5 shrink-0 items-center justify-center rounded-md bg-item-hover font-medium text-[11px] text-muted-foreground group-aria-checked:bg-background/20 group-aria-checked:text-background">
        {type === "checkbox" && checked ? <Check className="size-3" aria-hidden /> : String.fromCharCode(65 + index)}
      </span>
      <span className="min-w-0 break-words">
        <span className="block">{label}</span>
        {description && <span className="block text-xs opacity-70">{description}</span>}
      </span>
    </button>
  );
}
