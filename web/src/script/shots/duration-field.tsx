import { useState } from "react";
import { Input } from "../../ui/controls/input.tsx";

const secondsOf = (text: string): number =>
  text.trim() === "" || Number(text) < 0 ? 0 : Math.max(1, Math.round(Number(text) || 0));

/** Whole seconds, from one on; an empty field says nothing of them, and neither does a negative number. */
export function DurationField(props: { label: string; value: number; onChange(seconds: number): void }) {
  const { label, value, onChange } = props;
  const [draft, setDraft] = useState<string | null>(null);
  return (
    <Input
      type="number"
      inputMode="numeric"
      min={1}
      max={60}
      aria-label={label}
      placeholder="—"
      value={draft ?? (value || "")}
      className="tabular-nums"
      onChange={({ target }) => {
        setDraft(target.value);
        onChange(secondsOf(target.value));
      }}
      onBlur={() => setDraft(null)}
    />
  );
}
