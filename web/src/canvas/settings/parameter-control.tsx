/*
 * Draws one model parameter as a dropdown, a switch or a typed field, picked by the field's
 * `kind`, and hands each choice to `onChange`. The chosen value lives with the caller; the one
 * piece of state here is the draft of a typed field, kept until the field is left. Only a typed
 * field that is emptied hands on undefined.
 */
import { useState } from "react";
import type { FalField, Json } from "../../lib/models/fal/profile.ts";
import { cn } from "../../ui/controls/cn.ts";
import { Input } from "../../ui/controls/input.tsx";
import { OptionSelect } from "../../ui/controls/select.tsx";
import { Switch } from "../../ui/controls/switch.tsx";
import { translateKey, useTranslation } from "../../ui/i18n/runtime.ts";

export interface ParameterControlProps {
  field: FalField;
  value: unknown;
  /** Without a value the model's own holds again. */
  onChange: (value: Json | undefined) => void;
}

const WIDTH = "w-40 shrink-0";
/**
 * Undefined and null both become the empty text, which stands for no value here, while `false` and
 * 0 stay visible as "false" and "0".
 */
const textOf = (value: unknown) => (value === undefined || value === null ? "" : String(value));

/** What a parameter of this kind is chosen with. */
export function ParameterControl({ field, value, onChange }: ParameterControlProps) {
  const { t } = useTranslation();
  const label = translateKey(field.labelKey);
  const placeholder = t("fal.settings.defaultValue");
  switch (field.kind) {
    case "enum": {
      const options = field.options ?? [];
      const shown = textOf(value);
      // Options and value are compared as text, so a stored 48 and a stored "48" both find the
      // option 48.
      const known = options.map((option) => ({ value: textOf(option), label: textOf(option), disabled: false }));
      // A value that this model doesn't have shows what has to be changed.
      const isForeign = shown !== "" && !known.some((option) => option.value === shown);
      return (
        <OptionSelect
          label={label}
          placeholder={placeholder}
          value={shown}
          options={isForeign ? [...known, { value: shown, label: shown, disabled: true }] : known}
          // The service takes a number only as a number.
          onChange={(text) => onChange(options.find((option) => textOf(option) === text) ?? text)}
          className={cn(WIDTH, isForeign && "text-danger")}
        />
      );
    }
    // Only a real `true` turns the switch on. A stored value of another type, such as the text
    // "yes", is shown in red beside a switch that is off.
    case "boolean":
      return (
        <span className="flex items-center gap-2">
          {value !== undefined && typeof value !== "boolean" && (
            <span className="text-danger text-xs">{textOf(value)}</span>
          )}
          <Switch aria-label={label} checked={value === true} onCheckedChange={onChange} />
        </span>
      );
    case "number":
    case "string":
      return (
        <TypedParameter
          isNumber={field.kind === "number"}
          label={label}
          placeholder={placeholder}
          value={textOf(value)}
          onChange={onChange}
        />
      );
  }
}

interface TypedParameterProps extends Pick<ParameterControlProps, "onChange"> {
  isNumber: boolean;
  label: string;
  placeholder: string;
  value: string;
}

/** Hands on what was typed once the field is left; an emptied one means the model's own value. */
function TypedParameter({ isNumber, label, placeholder, value, onChange }: TypedParameterProps) {
  // Null means nobody is typing and the field shows `value`. An empty draft is a draft too, hence
  // `??` rather than `||` below.
  const [draft, setDraft] = useState<string | null>(null);
  const commit = () => {
    // The field falls back to `value` even if the caller refuses the change. `draft` still holds
    // the typed text here, as setting state doesn't alter this render's constant.
    setDraft(null);
    if (draft === null || draft === value) return;
    // Blank text is caught before `Number`, which would turn it into 0.
    if (draft.trim() === "") onChange(undefined);
    else onChange(isNumber ? Number(draft) : draft);
  };
  return (
    <Input
      type={isNumber ? "number" : "text"}
      step="any"
      aria-label={label}
      placeholder={placeholder}
      value={draft ?? value}
      onChange={(event) => setDraft(event.target.value)}
      onBlur={commit}
      onKeyDown={(event) => {
        // Enter only leaves the field, so that `commit` has a single way in, through `onBlur`.
        if (event.key === "Enter") event.currentTarget.blur();
      }}
      className={WIDTH}
    />
  );
}
