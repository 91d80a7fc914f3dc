/*
 * Mounts an Editable on a div and keeps it in step with React. React renders the div without
 * children; what is in it belongs to the Editable, which gets the value through show whenever
 * value or draw changes and reports edits through onChange. It is made once per mount and reads
 * its callbacks from a ref that each render refreshes.
 */
import {
  type ComponentProps,
  type CSSProperties,
  type Ref,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from "react";
import { cn } from "../cn.ts";
import { createEditable, type Editable, type EditableOptions } from "./editable.ts";

export interface EditableBoxProps
  extends EditableOptions,
    Pick<
      ComponentProps<"div">,
      | "onClick"
      | "onFocus"
      | "onBlur"
      | "onPasteCapture"
      | "onPointerOver"
      | "onPointerLeave"
      | "aria-controls"
      | "aria-activedescendant"
    > {
  value: string;
  /** The accessible name. */
  label: string;
  /**
   * Shown while the value is empty or has nothing but white space.
   */
  placeholder?: string;
  disabled?: boolean;
  ref?: Ref<Editable>;
  /** The element itself, for what hangs from it. */
  boxRef?: Ref<HTMLDivElement>;
  className?: string;
  style?: CSSProperties;
}

/** The text box with chips as a component. Give it another `key` for another text, so that undo stays with its own. */
export function EditableBox({
  value,
  draw,
  markerOf,
  nameOf,
  onChange,
  onCaret,
  onKeyDown,
  undoBeyond,
  keepsFocused,
  label,
  placeholder,
  disabled = false,
  ref,
  boxRef,
  className,
  style,
  ...events
}: EditableBoxProps) {
  const box = useRef<HTMLDivElement>(null);
  const editable = useRef<Editable>(null);
  // Null until the first layout effect has run. That effect must stay above the one that calls
  // createEditable, because effects run in the order they are written.
  const options = useRef<EditableOptions>(null as never);
  // Has no dependency list on purpose: it runs after each render, so handlers that close over new
  // props are in use without a new Editable.
  useLayoutEffect(() => {
    options.current = { draw, markerOf, nameOf, onChange, onCaret, onKeyDown, undoBeyond, keepsFocused };
  });
  useLayoutEffect(() => {
    if (!box.current) return;
    const made = createEditable(box.current, () => options.current);
    editable.current = made;
    return made.dispose;
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another way to draw shows the same value anew.
  useEffect(() => editable.current?.show(value), [value, draw]);
  // The handle stays the same object and looks up the Editable at each call. Before there is one,
  // caret answers 0 and the other calls do nothing.
  useImperativeHandle(
    ref,
    (): Editable => ({
      show: (next) => editable.current?.show(next),
      replace: (next) => editable.current?.replace(next),
      insertChip: (chip, replaced) => editable.current?.insertChip(chip, replaced),
      caret: () => editable.current?.caret() ?? 0,
      focus: (caret) => editable.current?.focus(caret),
      dispose: () => editable.current?.dispose(),
    }),
    [],
  );
  useImperativeHandle(boxRef, () => box.current as HTMLDivElement, []);

  // The placeholder must come after the box, since the peer class that hides it during a
  // composition works on later siblings. Both get the same className and style, so that the hint
  // stands where the first letter will.
  return (
    <div className="relative min-h-0">
      {/* biome-ignore lint/a11y/useSemanticElements: a text area can't show chips. */}
      <div
        ref={box}
        role="textbox"
        tabIndex={disabled ? -1 : 0}
        aria-multiline
        aria-label={label}
        aria-disabled={disabled || undefined}
        contentEditable={disabled ? false : "plaintext-only"}
        suppressContentEditableWarning
        spellCheck={false}
        className={cn("peer select-text overflow-y-auto whitespace-pre-wrap break-words outline-none", className)}
        style={style}
        {...events}
      />
      {placeholder && !value.trim() && (
        <div
          aria-hidden
          className={cn(
            "pointer-events-none absolute inset-0 select-none overflow-hidden opacity-60 peer-data-composing:hidden",
            className,
          )}
          style={style}
        >
          {placeholder}
        </div>
      )}
    </div>
  );
}
