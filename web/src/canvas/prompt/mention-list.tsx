/*
 * Draws the "@" rows in titled sections and reports the chosen one. The caller owns the active
 * row, while the list marks it, keeps it in view and leaves the focus where the user types. Press
 * and click run through the same function, which lets the first of them pass.
 */
import { useEffect, useRef } from "react";
import { cn } from "../../ui/controls/cn.ts";
import { KIND_ICONS } from "./kind-icons.ts";
import type { MentionCandidate, MentionGroup } from "./mention-candidates.ts";

function Thumb({ kind, previewUrl }: MentionCandidate) {
  const Icon = KIND_ICONS[kind];
  const media = "size-full object-cover";
  return (
    <span className="flex size-9 shrink-0 items-center justify-center overflow-hidden rounded-lg bg-(--canvas-hover) text-(--canvas-muted)">
      {previewUrl && kind === "image" && <img src={previewUrl} alt="" className={media} />}
      {previewUrl && kind === "video" && <video src={previewUrl} muted preload="metadata" className={media} />}
      {(!previewUrl || (kind !== "image" && kind !== "video")) && <Icon className="size-4" aria-hidden />}
    </span>
  );
}

export interface MentionListProps {
  groups: readonly MentionGroup[];
  active: MentionCandidate | undefined;
  /**
   * Is called at most once while the list stays mounted.
   */
  onChoose: (candidate: MentionCandidate) => void;
}

/**
 * The active row is found by identity, so it must be one of the objects in the groups, not an
 * equal copy. With undefined no row is marked.
 */
export function MentionList({ groups, active, onChoose }: MentionListProps) {
  const activeRow = useRef<HTMLButtonElement>(null);
  const hasChosen = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the ref holds another row when the active one changes.
  useEffect(() => {
    // "nearest" moves nothing while the row is already in full view.
    void activeRow.current?.scrollIntoView({ block: "nearest" });
  }, [active, groups]);
  // A press also ends in a click.
  const choose = (candidate: MentionCandidate) => {
    // The flag is a ref, so it holds at once, without waiting for a render. It is not set back: a
    // list that is to take another choice must be mounted anew.
    if (hasChosen.current) return;
    hasChosen.current = true;
    onChoose(candidate);
  };
  return groups.map(({ title, candidates }) => (
    <section key={title} aria-label={title}>
      <h4 className="px-2 pt-1.5 pb-1 font-medium text-(--canvas-muted) text-[11px] uppercase tracking-wide">
        {title}
      </h4>
      {candidates.map((candidate) => (
        <button
          key={candidate.id}
          ref={candidate === active ? activeRow : undefined}
          type="button"
          tabIndex={-1}
          aria-current={candidate === active}
          className={cn(
            "flex w-full items-center gap-2 rounded-lg px-2 py-1.5 text-left hover:bg-(--canvas-hover)",
            candidate === active && "bg-(--canvas-active)",
          )}
          onPointerDown={(event) => {
            // Without this the press would move the focus from the text to the button. A click
            // that comes without a press, as from a script, still chooses through onClick.
            event.preventDefault();
            choose(candidate);
          }}
          onClick={() => choose(candidate)}
        >
          <Thumb {...candidate} />
          <span className="min-w-0">
            <span className="block truncate font-medium text-[13px] leading-5">{candidate.name}</span>
            <span className="block truncate text-(--canvas-muted) text-xs">{candidate.detail}</span>
          </span>
        </button>
      ))}
    </section>
  ));
}
