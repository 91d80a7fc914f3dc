import {
  type ComponentProps,
  type CSSProperties,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import {
  findMentionQuery,
  type MentionQuery,
  mentionCandidates,
  mentionLabels,
  removeMentionLabelAt,
  splitAtLabels,
  type TextEdit,
} from "../../../project/graph/mention-text.ts";
import type { ComposerReference } from "../../../project/graph/references.ts";
import { AnchoredPopover } from "../../../ui/controls/anchored-popover.tsx";
import { cn } from "../../../ui/controls/cn.ts";
import { MentionCandidateList } from "./mention-candidates.tsx";

/** A press on a candidate takes the focus first. */
const CLOSE_DELAY = 120;
const COMPOSING = 229;
const NO_LABELS: string[] = [];

export interface MentionTextareaProps extends Omit<ComponentProps<"textarea">, "value" | "onChange" | "onSubmit"> {
  ref: RefObject<HTMLTextAreaElement | null>;
  value: string;
  references: readonly ComposerReference[];
  onChange: (text: string) => void;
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
  const [query, setQuery] = useState<MentionQuery | null>(null);
  const [activeIndex, setActiveIndex] = useState(0);
  const [hasSelection, setHasSelection] = useState(false);
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(closing.current), []);

  const candidates = useMemo(() => (query ? mentionCandidates(references, query.query) : []), [query, references]);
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
    caretToSet.current = null;
    ref.current?.focus();
    ref.current?.setSelectionRange(caret, caret);
  }, [value]);
  const apply = ({ value: text, caret }: TextEdit) => {
    caretToSet.current = caret;
    onChange(text);
  };
  const choose = ({ label }: ComposerReference) => {
    if (!query) return;
    const end = ref.current?.selectionStart ?? value.length;
    const inserted = `${label} `;
    setQuery(null);
    apply({
      value: value.slice(0, query.start) + inserted + value.slice(end),
      caret: query.start + inserted.length,
    });
  };

  /** Whether the key was the field's own. */
  const takeKey = ({ key, shiftKey, ctrlKey, metaKey, currentTarget }: KeyboardEvent<HTMLTextAreaElement>): boolean => {
    const { selectionStart, selectionEnd } = currentTarget;
    if ((key === "Backspace" || key === "Delete") && !query && selectionStart === selectionEnd) {
      const edit = removeMentionLabelAt(value, selectionStart, key === "Delete" ? "forward" : "backward", labels);
      if (edit) apply(edit);
      return edit !== null;
    }
    const chosen = candidates[Math.min(activeIndex, candidates.length - 1)];
    if (query && chosen) {
      const step = { ArrowDown: 1, ArrowUp: -1 }[key];
      if (step) setActiveIndex((index) => (index + step + candidates.length) % candidates.length);
      else if (key === "Enter") choose(chosen);
      else if (key === "Escape") setQuery(null);
      else return false;
      return true;
    }
    if (key !== "Enter" || shiftKey || ctrlKey || metaKey || !onSubmit) return false;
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
          const canMention = references.some(({ active }) => active);
          setQuery(canMention ? findMentionQuery(target.value, target.selectionStart) : null);
          setActiveIndex(0);
        }}
        onSelect={readSelection}
        onKeyUp={readSelection}
        onPointerUp={readSelection}
        onKeyDown={(event) => {
          const isComposing = event.nativeEvent.isComposing || event.keyCode === COMPOSING;
          if (!isComposing && takeKey(event)) event.preventDefault();
          else onKeyDown?.(event);
        }}
        onBlur={(event) => {
          setHasSelection(false);
          closing.current = setTimeout(() => setQuery(null), CLOSE_DELAY);
          onBlur?.(event);
        }}
      />
      <AnchoredPopover
        open={query !== null && candidates.length > 0}
        anchorRef={ref}
        placement="bottomLeft"
        width={256}
        padding={6}
        ariaLabel="mention candidates"
        onOpenChange={(open) => !open && setQuery(null)}
      >
        <MentionCandidateList candidates={candidates} activeIndex={activeIndex} onChoose={choose} />
      </AnchoredPopover>
    </div>
  );
}

interface LabelLayerProps {
  textarea: RefObject<HTMLTextAreaElement | null>;
  value: string;
  labels: readonly string[];
  placeholder?: string;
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
    follow();
    field.addEventListener("scroll", follow);
    return () => field.removeEventListener("scroll", follow);
  }, [textarea, value]);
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
