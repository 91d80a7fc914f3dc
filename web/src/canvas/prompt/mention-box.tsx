import { type CSSProperties, type MouseEvent, useEffect, useMemo, useRef, useState } from "react";
import { AnchoredPopover } from "../../ui/controls/anchored-popover.tsx";
import { Dialog, DialogContent, DialogTitle } from "../../ui/controls/dialog.tsx";
import { CHIP_CHARACTER } from "../../ui/controls/editable/box-text.ts";
import type { Editable } from "../../ui/controls/editable/editable.ts";
import { EditableBox } from "../../ui/controls/editable/editable-box.tsx";
import { isSubmitEnter } from "../../ui/controls/editable/keyboard.ts";
import { Z_LAYERS } from "../../ui/controls/layers.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { DrawPrompt } from "./draw-prompt.ts";
import { type MentionCandidate, type MentionGroup, matchCandidates } from "./mention-candidates.ts";
import { MentionList } from "./mention-list.tsx";
import { promptMarkerOf } from "./prompt-chips.ts";

/** A press on a row takes the focus first. */
const CLOSE_DELAY = 120;
const TYPED_MENTION = new RegExp(`@([^\\s@${CHIP_CHARACTER}]*)$`);

export interface MentionBoxProps {
  value: string;
  onChange: (value: string) => void;
  onSubmit?: () => void;
  /** Must stay the same function for as long as the chips look the same. */
  draw: DrawPrompt;
  groups: readonly MentionGroup[];
  keepsFocused?: boolean;
  placeholder: string;
  className?: string;
  style?: CSSProperties;
  panelZ?: number;
  /** Begins with the caret at the end. */
  autoFocus?: boolean;
  onClick?: () => void;
}

/** A prompt in which "@" offers what can be mentioned, and mentions are chips. */
export function MentionBox({
  value,
  onChange,
  onSubmit,
  draw,
  groups,
  keepsFocused,
  placeholder,
  className,
  style,
  panelZ = Z_LAYERS.canvasOverlay,
  autoFocus = false,
  onClick,
}: MentionBoxProps) {
  const box = useRef<HTMLDivElement>(null);
  const editable = useRef<Editable>(null);
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined);
  const [query, setQuery] = useState<string | null>(null);
  const [activeIndex, setActiveIndex] = useState(0);
  const [preview, setPreview] = useState<string | null>(null);
  useEffect(() => () => clearTimeout(closing.current), []);
  useEffect(() => {
    // A menu that was opened meanwhile would close when it loses the focus.
    if (autoFocus && !document.activeElement?.closest("[role=menu][data-state=open]")) editable.current?.focus();
  }, [autoFocus]);

  const matches = useMemo(() => (query === null ? [] : matchCandidates(groups, query)), [groups, query]);
  const rows = matches.flatMap(({ candidates }) => candidates);
  const active = rows[Math.min(activeIndex, rows.length - 1)];

  const insert = (candidate: MentionCandidate) => {
    editable.current?.insertChip(candidate.makeChip(), (query ?? "").length + 1);
    setQuery(null);
  };
  const onKeyDown = (event: KeyboardEvent): boolean => {
    if (active) {
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
      if (step) setActiveIndex((index) => (Math.min(index, rows.length - 1) + step + rows.length) % rows.length);
      else if (event.key === "Enter") insert(active);
      else if (event.key === "Escape") setQuery(null);
      if (step || event.key === "Enter" || event.key === "Escape") return true;
    }
    if (!onSubmit || !isSubmitEnter(event)) return false;
    onSubmit();
    return true;
  };
  const click = (event: MouseEvent) => {
    onClick?.();
    if (!(event.target instanceof HTMLImageElement)) return;
    event.preventDefault();
    event.stopPropagation();
    setPreview(event.target.src);
  };

  return (
    <>
      <EditableBox
        ref={editable}
        boxRef={box}
        value={value}
        draw={draw}
        markerOf={promptMarkerOf}
        keepsFocused={keepsFocused}
        onChange={onChange}
        onCaret={(before) => {
          const typed = TYPED_MENTION.exec(before ?? "")?.[1] ?? null;
          setQuery(typed);
          // The caret is also told of when it has not moved: the chosen row stays.
          if (typed !== query) setActiveIndex(0);
        }}
        onKeyDown={onKeyDown}
        onClick={click}
        onBlur={() => {
          closing.current = setTimeout(() => setQuery(null), CLOSE_DELAY);
        }}
        label={placeholder}
        placeholder={placeholder}
        className={className}
        style={style}
      />
      <AnchoredPopover
        open={active !== undefined}
        anchorRef={box}
        placement="bottomLeft"
        width={256}
        padding={4}
        z={panelZ}
        ariaLabel="mention candidates"
        onOpenChange={(open) => !open && setQuery(null)}
      >
        <MentionList groups={matches} active={active} onChoose={insert} />
      </AnchoredPopover>
      {preview && <ChipPreview url={preview} onClose={() => setPreview(null)} />}
    </>
  );
}

function ChipPreview({ url, onClose }: { url: string; onClose: () => void }) {
  const { t } = useTranslation();
  const title = t("canvas.composer.imagePreview");
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent className="w-fit max-w-[calc(100%-2rem)] sm:max-w-[calc(100%-2rem)]" aria-describedby={undefined}>
        <DialogTitle className="sr-only">{title}</DialogTitle>
        <img src={url} alt={title} className="max-h-[80vh] min-h-0 max-w-full rounded-lg object-contain" />
      </DialogContent>
    </Dialog>
  );
}
