/*
 * A text field with a list of suggestions, worked by typing, by the arrow keys and Enter, or by
 * the button at its side. The text belongs to the parent: it comes in as value and each change
 * leaves through onChange. Only the list is state here, and the focus stays in the field, which
 * names the active row through aria-activedescendant.
 */
import { ChevronDown } from "lucide-react";
import { type KeyboardEvent, useId, useRef, useState } from "react";
import { AnchoredPopover } from "../../ui/controls/anchored-popover.tsx";
import { cn } from "../../ui/controls/cn.ts";
import { isImeComposing } from "../../ui/controls/editable/keyboard.ts";
import { Input } from "../../ui/controls/input.tsx";
import { Z_LAYERS } from "../../ui/controls/layers.ts";

interface ComboFieldProps {
  label: string;
  value: string;
  options: readonly string[];
  onChange(value: string): void;
}

/** A text that is mostly one of a few, and may be any other. */
export function ComboField({ label, value, options, onChange }: ComboFieldProps) {
  const id = useId();
  const anchor = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLInputElement>(null);
  // Null means closed. The rows are kept as they were at opening, so row stays an index into what
  // is on the screen.
  const [list, setList] = useState<{ shown: readonly string[]; row: number } | null>(null);

  // Ignores case and finds the text anywhere: "UP" finds "close-up". An empty text matches every
  // option, so clearing the field lists them all.
  const matching = (text: string) => options.filter((option) => option.toLowerCase().includes(text.toLowerCase()));
  // An empty list is never opened, so an open one has at least one row and the modulo in onKeyDown
  // never divides by zero.
  const open = (shown: readonly string[], row: number) => setList(shown.length > 0 ? { shown, row } : null);
  const choose = (option: string) => {
    onChange(option);
    setList(null);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes a character, Enter and the arrows belong to it and must not
    // choose or move.
    if (isImeComposing(event.nativeEvent)) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const active = list?.shown[list.row];
    // Adding the length keeps the result from going negative: with three rows, up from row 0 gives
    // (0 - 1 + 3) % 3 = 2, the last one.
    if (step && list) open(list.shown, (list.row + step + list.shown.length) % list.shown.length);
    else if (step) {
      // On a closed list, an arrow key offers the options that match the text, or all of them if
      // it is empty or matches none. Down begins at the first row, up at the last.
      const shown = value && matching(value).length > 0 ? matching(value) : options;
      open(shown, step > 0 ? 0 : shown.length - 1);
    } else if (event.key === "Enter" && active) choose(active);
    else return;
    // Reached only by keys used above. The arrows would otherwise move the caret, and Enter could
    // submit a form; with the list closed, Enter keeps its usual effect.
    event.preventDefault();
  };
  return (
    <div ref={anchor} className="relative">
      <Input
        ref={field}
        role="combobox"
        aria-label={label}
        aria-expanded={list !== null}
        aria-controls={id}
        aria-activedescendant={list ? `${id}-${list.row}` : undefined}
        placeholder="—"
        value={value}
        className="pr-8"
        onChange={({ target }) => {
          onChange(target.value);
          open(matching(target.value), 0);
        }}
        onKeyDown={onKeyDown}
        onBlur={() => setList(null)}
      />
      <button
        type="button"
        tabIndex={-1}
        aria-label={label}
        aria-haspopup="listbox"
        aria-expanded={list !== null}
        className="absolute inset-y-0 right-0 flex w-8 items-center justify-center text-muted-foreground hover:text-foreground"
        onPointerDown={(event) => event.preventDefault()}
        onClick={() => {
          // The keys are handled by the field, so the focus has to be there once the list is open.
          field.current?.focus();
          // Shows all options, not just the matching ones, with the current value active. A free
          // text gives the index -1, which becomes row 0.
          if (list) setList(null);
          else open(options, Math.max(0, options.indexOf(value)));
        }}
      >
        <ChevronDown className="size-4" aria-hidden />
      </button>
      <AnchoredPopover
        open={list !== null}
        anchorRef={anchor}
        placement="bottomLeft"
        width={Math.max(140, anchor.current?.offsetWidth ?? 0)}
        padding={4}
        z={Z_LAYERS.dropdown}
        variant="page"
        className="max-h-60 rounded-xl"
        ariaLabel={label}
        onOpenChange={(isOpen) => !isOpen && setList(null)}
      >
        <div id={id} role="listbox" aria-label={label}>
          {list?.shown.map((option, row) => (
            // biome-ignore lint/a11y/useFocusableInteractive: the focus stays in the field, which has the keys
            // biome-ignore lint/a11y/useKeyWithClickEvents: the same
            <div
              key={option}
              id={`${id}-${row}`}
              role="option"
              aria-selected={row === list.row}
              className={cn(
                "cursor-default rounded-lg px-2.5 py-1.5 text-[13px] hover:bg-item-hover",
                row === list.row && "bg-item-active",
              )}
              onPointerDown={(event) => event.preventDefault()}
              onClick={() => choose(option)}
            >
              {option}
            </div>
          ))}
        </div>
      </AnchoredPopover>
    </div>
  );
}
