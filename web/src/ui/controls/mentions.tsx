import type { LucideIcon } from "lucide-react";
import { type ReactNode, type RefObject, useEffect, useId, useRef, useState } from "react";
import { searchable } from "../../lib/composed.ts";
import { AnchoredPopover } from "./anchored-popover.tsx";
import { cn } from "./cn.ts";
import { isImeComposing } from "./editable/keyboard.ts";
import { Z_LAYERS } from "./layers.ts";
import type { PopoverPlacement } from "./popover-placement.ts";

/** A press on the list takes the focus first. */
const CLOSE_DELAY = 120;

/** What can be mentioned in a text after "@". */
export interface Mention {
  id: string;
  name: string;
  detail: string;
  /** What a typed query is looked for in. */
  search: string;
  icon: LucideIcon;
  preview?: { kind: "image" | "video"; url: string };
  /** Takes the place of both, for what has to be read before it can be shown. */
  thumbnail?: ReactNode;
}

export interface MentionGroup<M extends Mention = Mention> {
  /** One without a title has no heading. */
  title: string;
  mentions: readonly M[];
}

/** Makes the list a menu: it stays open when nothing matches, and Enter takes only a row that the user went to. */
export interface MentionMenu {
  title: string;
  /** Whether what is typed is marked in the rows, and stands beside the title in the place of their number. */
  showsQuery: boolean;
  /** Stands in the place of the rows when there are none. */
  empty: string;
  /** What it hangs from, in the place of the text box. */
  anchor: RefObject<HTMLElement | null>;
  placement: PopoverPlacement;
}

export interface MentionPickerOptions<M extends Mention> {
  /** The text box, or what holds it: the list hangs from it, and closes when the focus leaves it. */
  anchor: RefObject<HTMLElement | null>;
  groups: readonly MentionGroup<M>[];
  menu?: MentionMenu;
  onChoose(mention: M): void;
}

export interface MentionPicker {
  /** Tells what stands after the "@" at the caret; `null` closes the list. */
  type(query: string | null): void;
  /** Keeps the list as it is, whatever is typed, until the user has chosen, presses Escape or leaves. */
  pin(): void;
  isPinned(): boolean;
  /** Sees each key before the text box does; true when the key was the list's. */
  takeKey(event: KeyboardEvent): boolean;
  /** For the text box of a menu: with them a reader of the screen speaks the row that the keys have gone to. */
  boxProps: { "aria-controls"?: string; "aria-activedescendant"?: string };
  /** To be drawn anywhere beside the text box. */
  list: ReactNode;
}

const CLOSED = { query: null as string | null, row: 0, isPinned: false };

/** The groups with what matches; empty ones are left out. */
function matching<M extends Mention>(groups: readonly MentionGroup<M>[], query: string | null): MentionGroup<M>[] {
  if (query === null) return [];
  const wanted = searchable(query.trim());
  return groups
    .map(({ title, mentions }) => ({
      title,
      mentions: wanted ? mentions.filter(({ search }) => searchable(search).includes(wanted)) : mentions,
    }))
    .filter(({ mentions }) => mentions.length > 0);
}

/** Offers what can be mentioned while "@" and a name are typed into a text box. */
export function useMentionPicker<M extends Mention>({
  anchor,
  groups,
  menu,
  onChoose,
}: MentionPickerOptions<M>): MentionPicker {
  const [shown, draw] = useState(CLOSED);
  // Keys can come quicker than the list is drawn.
  const now = useRef(shown);
  const show = (next: typeof CLOSED) => {
    now.current = next;
    draw(next);
  };
  const close = () => show(CLOSED);
  const choose = (mention: M) => {
    // A press also ends in a click.
    if (now.current.query === null) return;
    close();
    onChoose(mention);
  };
  const rowsNow = () => {
    const rows = matching(groups, now.current.query).flatMap(({ mentions }) => mentions);
    return { rows, row: Math.min(now.current.row, rows.length - 1) };
  };

  const listId = useId();
  const isOpen = shown.query !== null;
  useEffect(() => {
    const element = anchor.current;
    if (!isOpen || !element) return;
    let closing: ReturnType<typeof setTimeout> | undefined;
    const stay = () => clearTimeout(closing);
    const leave = ({ relatedTarget }: FocusEvent) => {
      if (relatedTarget instanceof Node && element.contains(relatedTarget)) return;
      closing = setTimeout(() => {
        now.current = CLOSED;
        draw(CLOSED);
      }, CLOSE_DELAY);
    };
    element.addEventListener("focusout", leave);
    element.addEventListener("focusin", stay);
    return () => {
      stay();
      element.removeEventListener("focusout", leave);
      element.removeEventListener("focusin", stay);
    };
  }, [anchor, isOpen]);

  const matches = matching(groups, shown.query);
  const all = matches.flatMap(({ mentions }) => mentions);
  const row = Math.min(shown.row, all.length - 1);
  const marked = menu?.showsQuery ? shown.query?.trim() : "";
  return {
    type(query) {
      // The caret is also told of when it has not moved: the chosen row stays.
      if (query !== now.current.query) show({ ...CLOSED, query, row: menu ? -1 : 0 });
    },
    pin: () => show({ ...now.current, isPinned: true }),
    isPinned: () => now.current.isPinned,
    boxProps:
      menu && all.length > 0
        ? { "aria-controls": listId, ...(row >= 0 && { "aria-activedescendant": `${listId}-${row}` }) }
        : {},
    takeKey(event) {
      if (now.current.query === null || isImeComposing(event)) return false;
      const { rows, row } = rowsNow();
      if (rows.length === 0 && !menu) return false;
      const active = rows[row];
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
      const next = row < 0 && step === -1 ? rows.length - 1 : row + (step ?? 0);
      if (step) show({ ...now.current, row: rows.length > 0 ? (next + rows.length) % rows.length : -1 });
      else if (event.key === "Enter" || (menu && event.key === "Tab")) active && choose(active);
      else if (event.key === "Escape") close();
      else return false;
      return true;
    },
    list: (
      <AnchoredPopover
        open={all.length > 0 || (isOpen && menu !== undefined)}
        anchorRef={menu?.anchor ?? anchor}
        placement={menu?.placement ?? "bottomLeft"}
        width={menu ? 320 : 256}
        padding={4}
        z={Z_LAYERS.dropdown}
        ariaLabel="mention candidates"
        onOpenChange={(open) => !open && close()}
      >
        {menu && (
          <div className="flex items-center justify-between px-2 pt-1.5 pb-1 text-(--canvas-muted) text-xs">
            <span>{menu.title}</span>
            <span className="tabular-nums">{marked || all.length}</span>
          </div>
        )}
        {menu && all.length === 0 && <p className="px-2 pt-1 pb-2 text-(--canvas-muted) text-[13px]">{menu.empty}</p>}
        <MentionList
          groups={matches}
          active={all[row]}
          onChoose={choose}
          menu={menu && { id: listId, title: menu.title }}
          marked={marked}
        />
      </AnchoredPopover>
    ),
  };
}

const ROW_HEIGHT = 48;
/** How many rows beyond what is seen are drawn at least, and how many more whenever those run out. */
const LEAST = 2;
const MORE = 8;

interface MentionListProps<M extends Mention> {
  groups: readonly MentionGroup<M>[];
  active: M | undefined;
  onChoose: (mention: M) => void;
  menu: { id: string; title: string } | undefined;
  marked: string | undefined;
}

const MentionList = <M extends Mention>({ groups, ...props }: MentionListProps<M>) =>
  groups.map(({ title, mentions }) => (
    <section key={title} aria-label={title || undefined}>
      {title && (
        <h4 className="px-2 pt-1.5 pb-1 font-medium text-(--canvas-muted) text-[11px] uppercase tracking-wide">
          {title}
        </h4>
      )}
      <MentionRows mentions={mentions} {...props} />
    </section>
  ));

/** Which rows are near the view of the popover that they scroll in: the first one, and the one after the last. */
function useNearRows(list: RefObject<HTMLElement | null>): readonly [first: number, end: number] {
  const [near, setNear] = useState<readonly [number, number]>([0, MORE]);
  const look = useRef(() => {
    const view = list.current?.closest("[data-slot=anchored-popover]")?.getBoundingClientRect();
    if (!list.current || !view) return;
    const { top, bottom } = list.current.getBoundingClientRect();
    const first = Math.floor((Math.max(view.top, top) - top) / ROW_HEIGHT) - LEAST;
    const end = Math.ceil((Math.min(view.bottom, bottom) - top) / ROW_HEIGHT) + LEAST;
    setNear((now) =>
      Math.max(0, first) >= now[0] && end <= now[1] ? now : [Math.max(0, first - MORE), Math.max(0, end) + MORE],
    );
  });
  // Also without a scroll: what stood above may have gone with another letter.
  useEffect(() => look.current());
  useEffect(() => {
    const view = list.current?.closest("[data-slot=anchored-popover]");
    const { current } = look;
    view?.addEventListener("scroll", current);
    return () => view?.removeEventListener("scroll", current);
  }, [list]);
  return near;
}

/** A library has thousands, and a row may read a whole file: only those near the view are drawn, and the active one. */
function MentionRows<M extends Mention>({
  mentions,
  active,
  onChoose,
  menu,
  marked,
}: Omit<MentionListProps<M>, "groups"> & { mentions: readonly M[] }) {
  const list = useRef<HTMLDivElement>(null);
  const activeRow = useRef<HTMLButtonElement>(null);
  const [from, end] = useNearRows(list);
  const activeAt = active ? mentions.indexOf(active) : -1;
  const rows = mentions.slice(from, end).map((mention, index) => ({ mention, row: from + index }));
  if (active && activeAt >= 0 && !rows.some(({ row }) => row === activeAt)) {
    // Readers of the screen go by this order.
    rows.splice(activeAt < from ? 0 : rows.length, 0, { mention: active, row: activeAt });
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: the ref holds another row when the active one changes.
  useEffect(() => {
    void activeRow.current?.scrollIntoView({ block: "nearest" });
  }, [active]);
  return (
    <div
      ref={list}
      {...(menu && { id: menu.id, role: "listbox", "aria-label": menu.title })}
      className="relative"
      style={{ height: mentions.length * ROW_HEIGHT }}
    >
      {rows.map(({ mention, row }) => (
        <button
          key={mention.id}
          ref={mention === active ? activeRow : undefined}
          type="button"
          tabIndex={-1}
          {...(menu
            ? {
                id: `${menu.id}-${row}`,
                role: "option",
                "aria-selected": mention === active,
                "aria-posinset": row + 1,
                "aria-setsize": mentions.length,
              }
            : { "aria-current": mention === active })}
          className={cn(
            "absolute inset-x-0 flex w-full items-center gap-2 rounded-lg px-2 text-left hover:bg-(--canvas-hover)",
            mention === active && "bg-(--canvas-active)",
          )}
          style={{ top: row * ROW_HEIGHT, height: ROW_HEIGHT }}
          onPointerDown={(event) => {
            event.preventDefault();
            onChoose(mention);
          }}
          onClick={() => onChoose(mention)}
        >
          <Thumb {...mention} />
          <span className="min-w-0">
            <span className="block truncate font-medium text-[13px] leading-5">
              <MatchHighlight text={mention.name} query={marked} />
            </span>
            <span className="block truncate text-(--canvas-muted) text-xs">
              <MatchHighlight text={mention.detail} query={marked} />
            </span>
          </span>
        </button>
      ))}
    </div>
  );
}

/** Marks every place where the query stands in the text, in capitals or not. */
function MatchHighlight({ text, query = "" }: { text: string; query: string | undefined }) {
  const start = query ? text.toLowerCase().indexOf(query.toLowerCase()) : -1;
  if (start < 0) return text;
  const end = start + query.length;
  return (
    <>
      {text.slice(0, start)}
      <mark className="rounded-xs bg-warning/30 text-inherit">{text.slice(start, end)}</mark>
      <MatchHighlight text={text.slice(end)} query={query} />
    </>
  );
}

function Thumb({ icon: Icon, preview, thumbnail }: Mention) {
  const media = "size-full object-cover";
  return (
    <span className="flex size-9 shrink-0 items-center justify-center overflow-hidden rounded-lg bg-(--canvas-hover) text-(--canvas-muted)">
      {thumbnail}
      {preview?.kind === "image" && <img src={preview.url} alt="" className={media} />}
      {preview?.kind === "video" && <video src={preview.url} muted preload="metadata" className={media} />}
      {!preview && !thumbnail && <Icon className="size-4" aria-hidden />}
    </span>
  );
}
