/*
 * Wraps a controlled textarea with a picker for mentions and a layer that draws labels as chips.
 * Typing passes the new text to the owner, then looks for a mention at the caret and hands its
 * query to the picker. Choosing a mention or deleting a label computes a new text and caret, and
 * the caret is set once the owner has passed that text back. While chips are drawn the field's own
 * text is transparent, so the layer has to match it in layout and scrolling.
 */
import {
  type ComponentProps,
  type CSSProperties,
  type RefObject,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import {
  findMentionQuery,
  type MentionQuery,
  mentionLabels,
  removeMentionLabelAt,
  splitAtLabels,
  type TextEdit,
} from "../../../project/graph/mention-text.ts";
import type { ComposerReference } from "../../../project/graph/references.ts";
import { cn } from "../../../ui/controls/cn.ts";
import { isImeComposing, isSubmitEnter } from "../../../ui/controls/editable/keyboard.ts";
import { useMentionPicker } from "../../../ui/controls/mentions.tsx";
import { referenceMentions } from "../../prompt/mention-candidates.ts";

const NO_LABELS: string[] = [];

export interface MentionTextareaProps extends Omit<ComponentProps<"textarea">, "value" | "onChange" | "onSubmit"> {
  ref: RefObject<HTMLTextAreaElement | null>;
  value: string;
  references: readonly ComposerReference[];
  onChange: (text: string) => void;
  /**
   * When it is missing, Enter is left to the field.
   */
  onSubmit?: () => void;
  highlightLabels?: boolean;
  containerClassName?: string;
}

/** A text field in which "@" offers the references by their labels. */
export function MentionTextarea({
  ref,
  value,
  references,
  onChange,
  onSubmit,
  onKeyDown,
  onBlur,
  highlightLabels = true,
  containerClassName,
  className,
  style,
  placeholder,
  ...props
}: MentionTextareaProps) {
  // While text is selected the chips are dropped and the field shows its own text, since that is
  // transparent under highlighting.
  const [hasSelection, setHasSelection] = useState(false);
  // Without highlighting the list is empty, which also leaves the delete keys no label to remove
  // as a whole.
  const labels = useMemo(
    () => (highlightLabels ? mentionLabels(references) : NO_LABELS),
    [highlightLabels, references],
  );
  const isHighlighted = labels.length > 0 && !hasSelection;

  const readSelection = () => setHasSelection(ref.current?.selectionStart !== ref.current?.selectionEnd);
  // Together with the new text: the next key must not find the caret where it was.
  const caretToSet = useRef<number | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the caret belongs to the text that is there now.
  useLayoutEffect(() => {
    const caret = caretToSet.current;
    if (caret === null) return;
    // Cleared after one use, so later changes of the text by typing or by the owner neither move
    // the caret nor take the focus.
    caretToSet.current = null;
    ref.current?.focus();
    ref.current?.setSelectionRange(caret, caret);
  }, [value]);
  const apply = ({ value: text, caret }: TextEdit) => {
    // Stored before the owner is told, because the effect reads it when the new value arrives. The
    // owner must pass the text back as the value for that to happen.
    caretToSet.current = caret;
    onChange(text);
  };
  // The last mention found while typing. Moving the caret doesn't change it, so a choice still
  // replaces the right range.
  const typed = useRef<MentionQuery>(null);
  const groups = useMemo(() => [{ title: "", mentions: referenceMentions(references) }], [references]);
  const picker = useMentionPicker({
    anchor: ref,
    groups,
    onChoose({ name }) {
      if (!typed.current) return;
      const { start, query } = typed.current;
      const inserted = `${name} `;
      apply({
        value: value.slice(0, start) + inserted + value.slice(start + 1 + query.length),
        caret: start + inserted.length,
      });
    },
  });

  /** Whether the key was the field's own. */
  const takeKey = (event: KeyboardEvent): boolean => {
    // The picker goes first, so that Enter can choose a candidate before it counts as submitting.
    if (picker.takeKey(event)) return true;
    const { selectionStart = 0, selectionEnd = 0 } = ref.current ?? {};
    // A selected range is left to the browser. With a bare caret a label goes as a whole, and
    // where none adjoins it the browser deletes as usual.
    if ((event.key === "Backspace" || event.key === "Delete") && selectionStart === selectionEnd) {
      const edit = removeMentionLabelAt(value, selectionStart, event.key === "Delete" ? "forward" : "backward", labels);
      if (edit) apply(edit);
      return edit !== null;
    }
    if (!onSubmit || !isSubmitEnter(event)) return false;
    onSubmit();
    return true;
  };

  return (
    <div className={cn("relative", containerClassName)}>
      {isHighlighted && (
        <LabelLayer
          textarea={ref}
          value={value}
          labels={labels}
          placeholder={placeholder}
          className={className}
          style={style}
        />
      )}
      <textarea
        {...props}
        ref={ref}
        value={value}
        placeholder={placeholder}
        className={cn("relative", className)}
        style={
          isHighlighted ? { ...style, color: "transparent", caretColor: style?.color ?? "var(--node-text)" } : style
        }
        onChange={({ target }) => {
          onChange(target.value);
          readSelection();
          // Searches the text from the event, as the value of this render is still the one before
          // the key. Null tells the picker that no mention is being typed.
          typed.current = findMentionQuery(target.value, target.selectionStart);
          picker.type(typed.current?.query ?? null);
        }}
        onSelect={readSelection}
        onKeyUp={readSelection}
        onPointerUp={readSelection}
        onKeyDown={(event) => {
          // Keys of an input method in progress skip the picker and the label rules. A key that is
          // taken loses its default action and doesn't reach the owner's handler.
          if (!isImeComposing(event.nativeEvent) && takeKey(event.nativeEvent)) event.preventDefault();
          else onKeyDown?.(event);
        }}
        onBlur={(event) => {
          // Brings the chips back when the field is left with text still selected.
          setHasSelection(false);
          onBlur?.(event);
        }}
      />
      {picker.list}
    </div>
  );
}

interface LabelLayerProps {
  textarea: RefObject<HTMLTextAreaElement | null>;
  value: string;
  labels: readonly string[];
  placeholder?: string;
  /**
   * Must be the class and style that the field gets, or lines would break at other places and the
   * chips drift from the text.
   */
  className?: string;
  style?: CSSProperties;
}

/** Draws the text under the field, each label as a chip, and scrolls with it. */
function LabelLayer({ textarea, value, labels, placeholder, className, style }: LabelLayerProps) {
  const layer = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of the text can scroll the field.
  useLayoutEffect(() => {
    const field = textarea.current;
    if (!field) return;
    const follow = () => layer.current?.scrollTo(field.scrollLeft, field.scrollTop);
    // Needed at once too: the layer is mounted anew when a selection ends, and the field may be
    // scrolled by then.
    follow();
    field.addEventListener("scroll", follow);
    return () => field.removeEventListener("scroll", follow);
  }, [textarea, value]);
  // The start of each piece in the text serves as its key, so the same label used twice still gets
  // two different keys.
  let offset = 0;
  return (
    <div
      ref={layer}
      aria-hidden
      className={cn("pointer-events-none absolute inset-0 overflow-hidden whitespace-pre-wrap break-words", className)}
      style={style}
    >
      {value ? (
        splitAtLabels(value, labels).map((piece) => {
          const key = offset;
          offset += piece.text.length;
          return piece.isLabel ? (
            <span key={key} className="rounded bg-info/15 text-info">
              {piece.text}
            </span>
          ) : (
            piece.text
          );
        })
      ) : (
        <span className="opacity-45">{placeholder}</span>
      )}
    </div>
  );
}
