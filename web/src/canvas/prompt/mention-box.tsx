/*
 * Shows a prompt as an editable box with chips for its mentions, and a list of candidates while
 * one is being typed. The box reports the text before the caret; what follows an "@" there goes to
 * the picker, whose choice puts a chip in its place. A key goes to the picker first, and one that
 * it takes never submits the prompt. A click on a picture in the box opens it large in a dialog.
 */
import { type CSSProperties, type MouseEvent, type RefObject, useEffect, useRef, useState } from "react";
import { Dialog, DialogContent, DialogTitle } from "../../ui/controls/dialog.tsx";
import { CHIP_CHARACTER } from "../../ui/controls/editable/box-text.ts";
import type { Editable, EditableOptions } from "../../ui/controls/editable/editable.ts";
import { EditableBox } from "../../ui/controls/editable/editable-box.tsx";
import { isSubmitEnter } from "../../ui/controls/editable/keyboard.ts";
import { type MentionGroup, useMentionPicker } from "../../ui/controls/mentions.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { DrawPrompt } from "./draw-prompt.ts";
import type { MentionCandidate } from "./mention-candidates.ts";
import { promptMarkerOf, promptNameOf, wholePicture } from "./prompt-chips.ts";

const TYPED_MENTION = new RegExp(`@([^\\s@${CHIP_CHARACTER}]*)$`);

export interface MentionBoxProps extends Pick<EditableOptions, "undoBeyond"> {
  value: string;
  onChange: (value: string) => void;
  /**
   * Without it, Enter is left to the box.
   */
  onSubmit?: () => void;
  /** Must stay the same function for as long as the chips look the same. */
  draw: DrawPrompt;
  groups: readonly MentionGroup<MentionCandidate>[];
  keepsFocused?: boolean;
  placeholder: string;
  className?: string;
  style?: CSSProperties;
  /** Begins with the caret in it, at the end or where `caret` says. */
  autoFocus?: boolean;
  /** Follows the caret: how much of the value stands before it. */
  caret?: RefObject<number | null>;
  onClick?: () => void;
}

/** A prompt in which "@" offers what can be mentioned, and mentions are chips. */
export function MentionBox({
  value,
  onChange,
  onSubmit,
  draw,
  groups,
  undoBeyond,
  keepsFocused,
  placeholder,
  className,
  style,
  autoFocus = false,
  caret,
  onClick,
}: MentionBoxProps) {
  const box = useRef<HTMLDivElement>(null);
  const editable = useRef<Editable>(null);
  // What was typed after the "@": empty right behind it, null outside a mention. It is read only
  // when a candidate is chosen, so it needs no render.
  const typed = useRef<string | null>(null);
  const [preview, setPreview] = useState<string | null>(null);
  useEffect(() => {
    // A menu that was opened meanwhile would close when it loses the focus.
    if (autoFocus && !document.activeElement?.closest("[role=menu][data-state=open]"))
      editable.current?.focus(caret?.current);
  }, [autoFocus, caret]);

  const picker = useMentionPicker({
    anchor: box,
    groups,
    onChoose: (candidate) => editable.current?.insertChip(candidate.makeChip(), (typed.current ?? "").length + 1),
  });
  const onKeyDown = (event: KeyboardEvent): boolean => {
    if (picker.takeKey(event)) return true;
    if (!onSubmit || !isSubmitEnter(event)) return false;
    onSubmit();
    return true;
  };
  const click = (event: MouseEvent) => {
    onClick?.();
    if (!(event.target instanceof HTMLImageElement)) return;
    // Ends the click on a picture here; the caller's onClick has already run by then.
    event.preventDefault();
    event.stopPropagation();
    void wholePicture(event.target).then(setPreview);
  };

  return (
    <>
      <EditableBox
        ref={editable}
        boxRef={box}
        value={value}
        draw={draw}
        markerOf={promptMarkerOf}
        nameOf={promptNameOf}
        undoBeyond={undoBeyond}
        keepsFocused={keepsFocused}
        onChange={onChange}
        onCaret={(before) => {
          // A null `before` leaves the last caret as it is, so that a box opened later can still
          // begin there.
          if (caret && before !== null) caret.current = editable.current?.caret() ?? null;
          typed.current = TYPED_MENTION.exec(before ?? "")?.[1] ?? null;
          picker.type(typed.current);
        }}
        onKeyDown={onKeyDown}
        onClick={click}
        label={placeholder}
        placeholder={placeholder}
        className={className}
        style={style}
      />
      {picker.list}
      {preview && <ChipPreview url={preview} onClose={() => setPreview(null)} />}
    </>
  );
}

/**
 * Is rendered only while there is a picture to show, so the dialog is open from the start and
 * closing it just tells the parent.
 */
function ChipPreview({ url, onClose }: { url: string; onClose: () => void }) {
  const { t } = useTranslation();
  const title = t("canvas.composer.imagePreview");
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent className="w-fit max-w-[calc(100%-2rem)] sm:max-w-[calc(100%-2rem)]" aria-describedby={undefined}>
        <DialogTitle className="sr-only">{title}</DialogTitle>
        <img src={url} alt={title} className="mx-auto max-h-[80vh] min-h-0 max-w-full rounded-lg object-contain" />
      </DialogContent>
    </Dialog>
  );
}
