/*
 * Draws a pill for each preset and one last cell that is a pill until pressed and a number input
 * after that. A preset reports its value at once, while typed text goes through the caller's
 * `parse` when the input is left. Both end in `onChange`; the component itself remembers only
 * whether the input is open.
 */
import { useRef, useState } from "react";
import { useTranslation } from "../i18n/runtime.ts";
import { cn } from "./cn.ts";
import { OptionPill } from "./option-pill.tsx";

export interface NumericChoiceGridProps<V extends number | string> {
  values: readonly V[];
  value: V;
  format: (value: V) => string;
  /**
   * Both bounds are merely handed to the input, which still lets other numbers be typed: `parse`
   * has to enforce them.
   */
  min?: number;
  max?: number;
  /** The value to store, or null for a text that can't be used. */
  parse: (text: string) => V | null;
  onChange: (value: V) => void;
  gridClassName?: string;
}

/** Presets beside one cell that takes any number. */
export function NumericChoiceGrid<V extends number | string>({
  values,
  value,
  format,
  min,
  max,
  parse,
  onChange,
  gridClassName,
}: NumericChoiceGridProps<V>) {
  const { t } = useTranslation();
  const [editing, setEditing] = useState(false);
  // Tells `commit` that Escape was pressed. A ref, because a blur that comes with the removal of
  // the input must see it without waiting for a render.
  const dropped = useRef(false);
  // With presets 1, 2 and 4 a value of 3 selects the last cell, which then shows the number behind
  // its label.
  const custom = !values.includes(value);
  const customText = t("settingsPanels.common.custom");

  const commit = (text: string) => {
    setEditing(false);
    if (dropped.current || text.trim() === "") return;
    const parsed = parse(text);
    if (parsed !== null && parsed !== value) onChange(parsed);
  };

  return (
    <div data-slot="numeric-choice-grid" className={cn("grid grid-cols-5 gap-2", gridClassName)}>
      {values.map((preset) => (
        <OptionPill key={preset} selected={!editing && preset === value} onClick={() => onChange(preset)}>
          {format(preset)}
        </OptionPill>
      ))}
      {editing ? (
        <input
          type="number"
          // biome-ignore lint/a11y/noAutofocus: the press that opened the field asked for it
          autoFocus
          aria-label={customText}
          min={min}
          max={max}
          defaultValue={String(value)}
          onFocus={(event) => event.currentTarget.select()}
          onMouseDown={(event) => event.stopPropagation()}
          onBlur={(event) => commit(event.currentTarget.value)}
          onWheel={(event) => event.currentTarget.blur()}
          onKeyDown={(event) => {
            // The blur does the commit, so Enter and leaving the field share one path and the text
            // is not handled twice.
            if (event.key === "Enter") event.currentTarget.blur();
            if (event.key !== "Escape") return;
            // Keeps the key from handlers further up in the React tree, so that it ends the
            // editing alone.
            event.stopPropagation();
            dropped.current = true;
            setEditing(false);
          }}
          className="h-8 w-full min-w-0 self-center rounded-full border border-ring bg-transparent text-center text-sm outline-none [appearance:textfield] [&::-webkit-inner-spin-button]:appearance-none"
        />
      ) : (
        <OptionPill
          selected={custom}
          onClick={() => {
            // Without this reset, one Escape would make every later entry be thrown away.
            dropped.current = false;
            setEditing(true);
          }}
        >
          {custom ? `${customText} ${format(value)}` : customText}
        </OptionPill>
      )}
    </div>
  );
}
