/*
 * Keeps the typed text as a draft apart from the value, so the field can stand empty for a while.
 * The bounds on the input don't hold back typed digits: 13 reaches onChange as 13, and the caller
 * has to limit it.
 */
import { useId, useState } from "react";
import { Input } from "../../../ui/controls/input.tsx";
import { MAX_GRID_COUNT } from "./split-state.ts";

/** A number that takes effect with each digit; an emptied field leaves things as they are. */
export function CountField({
  label,
  value,
  onChange,
}: {
  label: string;
  value: number;
  onChange: (value: number) => void;
}) {
  const id = useId();
  // Null while nobody types: then the field shows the value, which is also how a limited number
  // appears after blur.
  const [draft, setDraft] = useState<string | null>(null);
  return (
    <div className="grid gap-1.5">
      <label htmlFor={id} className="text-muted-foreground text-xs">
        {label}
      </label>
      <Input
        id={id}
        type="number"
        min={1}
        max={MAX_GRID_COUNT}
        step={1}
        value={draft ?? value}
        className="tabular-nums"
        onBlur={() => setDraft(null)}
        onChange={({ target }) => {
          setDraft(target.value);
          if (target.value !== "") onChange(target.valueAsNumber);
        }}
      />
    </div>
  );
}
