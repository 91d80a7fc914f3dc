/*
 * Renders the prompt box and ties together an editable element, a picker list, the chips drawn for
 * markers, and a card for the chip under the pointer. The text itself belongs to the parent: it
 * comes in as `value` and goes out through `onChange`. The caret's position decides which list is
 * open, as `onCaret` matches the text before it against `TRIGGERS` and hands the query to the
 * picker through `open`. The row that is chosen then becomes a chip in the place of what was
 * typed, whose length `typed` carries from one step to the other.
 */
import { Zap } from "lucide-react";
import {
  type ClipboardEvent,
  type PointerEvent,
  type Ref,
  type RefObject,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
} from "react";
import { KIND_ICONS } from "../../canvas/prompt/kind-icons.ts";
import type { ComposerReference } from "../../project/graph/references.ts";
import { cn } from "../../ui/controls/cn.ts";
import { CHIP_CHARACTER } from "../../ui/controls/editable/box-text.ts";
import type { Editable } from "../../ui/controls/editable/editable.ts";
import { EditableBox } from "../../ui/controls/editable/editable-box.tsx";
import { isSubmitEnter } from "../../ui/controls/editable/keyboard.ts";
import { type Mention, useMentionPicker } from "../../ui/controls/mentions.tsx";
import { type MessageKey, translate, useTranslation } from "../../ui/i18n/runtime.ts";
import { isCopiedText } from "../../ui/shared/copied-text.ts";
import { chipMarker, commandChip, drawComposer, referenceChip } from "./chips.ts";
import { commandMarker, referenceMarker } from "./composer-value.ts";
import { ReferenceCard } from "./reference-card.tsx";

/** Something that the agent can be told to do by its name. */
export interface ComposerCommand {
  name: string;
  description: string;
}
/** Lets the prompt name nodes of a canvas. */
export interface ComposerMentions {
  /** The nodes that it may name already. */
  references: readonly ComposerReference[];
  /** What can be named now. */
  offer(): readonly ComposerReference[];
  onMention(reference: ComposerReference): void;
}

export interface ComposerTextHandle {
  /** Puts the caret at the end. */
  focus(): void;
  /** Puts the text in the place of all that was written, which undo brings back. */
  replace(text: string): void;
  showCommands(): void;
}

export interface ComposerTextProps {
  value: string;
  placeholder: string;
  disabled: boolean;
  onChange: (value: string) => void;
  onSubmit: () => void;
  onFocus?: () => void;
  onAddFiles?: (files: File[]) => void;
  /**
   * Without these, "@" stays plain text.
   */
  mentions?: ComposerMentions;
  commands?: readonly ComposerCommand[];
  /** Where the lists of nodes and commands hang. */
  frame: RefObject<HTMLElement | null>;
  menuPlacement: "topLeft" | "bottomLeft";
  roomy: boolean;
  ref?: Ref<ComposerTextHandle>;
}

/**
 * Rows of both menus carry their own chip maker, so that `onChoose` inserts either kind in the
 * same way.
 */
type Row = Mention & { makeChip(): HTMLElement };
type Menu = "mentions" | "commands";

/**
 * Shared empty lists keep their identity between renders. A fresh `[]` each time would make the
 * memos below run again on every render.
 */
const NO_REFERENCES: readonly ComposerReference[] = [];
const NO_COMMANDS: readonly ComposerCommand[] = [];
const TRIGGERS: [Menu, RegExp][] = [
  ["mentions", new RegExp(`(?:^|\\s)@([^\\s@${CHIP_CHARACTER}]*)$`)],
  ["commands", /(?:^|\s)\/([a-z0-9-]*)$/],
];
const TITLES: Record<Menu, [title: MessageKey, empty: MessageKey]> = {
  mentions: ["agent.composer.mentions.selectResource", "agent.composer.mentions.noResources"],
  commands: ["agent.composer.skills.select", "agent.composer.skills.empty"],
};

/** The prompt itself: "@" offers the nodes of the canvas, "/" what the agent can be told by a name. */
export function ComposerText({
  value,
  placeholder,
  disabled,
  onChange,
  onSubmit,
  onFocus,
  onAddFiles,
  mentions,
  commands = NO_COMMANDS,
  frame,
  menuPlacement,
  roomy,
  ref,
}: ComposerTextProps) {
  useTranslation();
  const box = useRef<HTMLDivElement>(null);
  const editable = useRef<Editable>(null);
  const [menu, setMenu] = useState<Menu>("mentions");
  const [offered, setOffered] = useState(NO_REFERENCES);
  const typed = useRef(0);
  const [hovered, setHovered] = useState<HTMLElement | null>(null);

  const references = mentions?.references ?? NO_REFERENCES;
  const draw = useMemo(
    () =>
      drawComposer(
        references,
        commands.map(({ name }) => name),
      ),
    [references, commands],
  );

  const rows = useMemo(
    () => (menu === "mentions" ? offered.map(referenceRow) : commands.map(commandRow)),
    [menu, offered, commands],
  );
  const [title, empty] = TITLES[menu];
  const picker = useMentionPicker<Row>({
    anchor: box,
    groups: [{ title: "", mentions: rows }],
    menu: {
      title: translate(title),
      showsQuery: menu === "commands",
      empty: translate(empty),
      anchor: frame,
      placement: menuPlacement,
    },
    // A command's row has its name as id, which could equal a node's id, so nodes are looked up
    // only in the mentions menu. The parent hears of the reference before its chip goes in,
    // because `draw` knows only the labels in `references`.
    onChoose(row) {
      const reference = offered.find(({ nodeId }) => menu === "mentions" && nodeId === row.id);
      if (reference) mentions?.onMention(reference);
      editable.current?.insertChip(row.makeChip(), typed.current);
    },
  });
  const open = (next: Menu, query: string | null, length: number) => {
    if (next === "mentions" && typed.current === 0) setOffered(mentions?.offer() ?? NO_REFERENCES);
    typed.current = length;
    setMenu(next);
    picker.type(query);
  };
  // A pinned list ignores the caret. Otherwise the first pattern that matches wins, and no match,
  // or a null instead of text, closes the list and sets `typed` back to 0.
  const onCaret = (before: string | null) => {
    if (picker.isPinned()) return;
    for (const [kind, pattern] of TRIGGERS) {
      const query = (kind === "mentions" ? mentions : commands.length > 0) && pattern.exec(before ?? "")?.[1];
      // A lone "@" gives the empty query, which has to open the list too; hence the check for a
      // string and not for a truthy value. The 1 added is the sign itself.
      if (typeof query === "string") return open(kind, query, query.length + 1);
    }
    typed.current = 0;
    picker.type(null);
  };
  useImperativeHandle(ref, () => ({
    focus: () => editable.current?.focus(),
    replace: (text) => editable.current?.replace(text),
    // No "/" was typed here, so the length is 0 and choosing a command replaces no text. Pinning
    // comes last: from then on `onCaret` leaves the list alone, though there is no trigger before
    // the caret.
    showCommands() {
      editable.current?.focus();
      open("commands", "", 0);
      picker.pin();
    },
  }));

  const onKeyDown = (event: KeyboardEvent): boolean => {
    // The list has the first say, so that an Enter that it takes chooses a row and doesn't send
    // the prompt.
    if (picker.takeKey(event)) return true;
    if (!isSubmitEnter(event)) return false;
    onSubmit();
    return true;
  };
  // Runs in the capture phase, ahead of the box's own handling. A paste without pictures, without
  // a taker for files, or recognised as copied text goes on as usual; the default is prevented
  // only once the pictures are really taken.
  const onPasteCapture = (event: ClipboardEvent) => {
    const pictures = [...event.clipboardData.files].filter(({ type }) => type.startsWith("image/"));
    if (pictures.length === 0 || !onAddFiles || isCopiedText(event.clipboardData)) return;
    event.preventDefault();
    onAddFiles(pictures);
  };
  // The target may be an icon inside the chip, so the chip is searched for upwards. Over other
  // text of the box this gives null and the card goes at once; outside the box the card's own
  // listener closes it.
  const onPointerOver = ({ target }: PointerEvent) =>
    setHovered(target instanceof Element ? target.closest<HTMLElement>("[data-node-id]") : null);
  // Looked up anew on each render, so the card goes when its reference leaves the list.
  const shown = hovered && references.find(({ nodeId }) => nodeId === hovered.dataset.nodeId);

  return (
    <>
      <EditableBox
        ref={editable}
        boxRef={box}
        value={value}
        draw={draw}
        markerOf={chipMarker}
        onChange={onChange}
        onCaret={onCaret}
        onKeyDown={onKeyDown}
        onFocus={onFocus}
        onPasteCapture={onPasteCapture}
        onPointerOver={onPointerOver}
        label={placeholder}
        placeholder={placeholder}
        disabled={disabled}
        {...picker.boxProps}
        className={cn(
          "max-h-60 px-1.5 pt-1 leading-relaxed",
          roomy ? "min-h-24 text-[15px]" : "min-h-12 text-[13.5px]",
          disabled && "cursor-default opacity-30",
        )}
      />
      {picker.list}
      {shown && <ReferenceCard reference={shown} chip={hovered} onClose={() => setHovered(null)} />}
    </>
  );
}

const referenceRow = (reference: ComposerReference): Row => {
  const { nodeId, kind, label, title, text = "", previewUrl } = reference;
  return {
    id: nodeId,
    name: title,
    detail: `${referenceMarker(reference)} · ${translate(`agent.composer.mentions.kind.${kind}`)}`,
    search: [label, title, kind, text].join(" "),
    icon: KIND_ICONS[kind],
    ...(kind === "image" && previewUrl && { preview: { kind, url: previewUrl } }),
    // The element is made only when the row is chosen, not for every row offered.
    makeChip: () => referenceChip(reference),
  };
};

/**
 * The search text leaves out the "/", as the query does: "/make" looks for "make".
 */
const commandRow = ({ name, description }: ComposerCommand): Row => ({
  id: name,
  name: commandMarker(name),
  detail: description,
  search: `${name} ${description}`,
  icon: Zap,
  makeChip: () => commandChip(name),
});
