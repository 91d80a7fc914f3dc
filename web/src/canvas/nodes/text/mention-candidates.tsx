/*
 * Draws the rows offered for a mention, each with a small preview, a label and a second line. The
 * caller owns the list of candidates and the active index, and this code marks that row, scrolls
 * it into view and reports a choice. The rows come without a container, so the caller has to
 * supply one.
 */
import { AudioLines, FileText, Image, type LucideIcon, Video } from "lucide-react";
import { useEffect, useRef } from "react";
import type { ComposerReference, ReferenceKind } from "../../../project/graph/references.ts";
import { cn } from "../../../ui/controls/cn.ts";

/**
 * The record type demands an icon for every reference kind, so a new kind fails to compile until
 * it has one here.
 */
const ICONS: Record<ReferenceKind, LucideIcon> = { image: Image, video: Video, audio: AudioLines, text: FileText };

/**
 * An image or video without a preview address falls back to the icon of its kind.
 */
function MentionCandidateThumb({ kind, previewUrl }: ComposerReference) {
  const Icon = ICONS[kind];
  const media = "size-full object-cover";
  return (
    <span className="flex size-8 shrink-0 items-center justify-center overflow-hidden rounded-md bg-item-hover text-(--canvas-muted)">
      {kind === "image" && previewUrl ? (
        <img src={previewUrl} alt="" className={media} />
      ) : kind === "video" && previewUrl ? (
        <video src={previewUrl} muted preload="metadata" className={media} />
      ) : (
        <Icon className="size-4" aria-hidden />
      )}
    </span>
  );
}

export interface MentionCandidateListProps {
  candidates: readonly ComposerReference[];
  /**
   * Counts from zero in the candidates. An index outside the list marks no row.
   */
  activeIndex: number;
  onChoose: (candidate: ComposerReference) => void;
}

export function MentionCandidateList({ candidates, activeIndex, onChoose }: MentionCandidateListProps) {
  // Never reset, so a mounted list reports one choice at most. A further choice needs a newly
  // mounted list.
  const hasChosen = useRef(false);
  const active = useRef<HTMLButtonElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the ref holds another row when the index changes.
  useEffect(() => {
    // With "nearest" a row that is already visible doesn't move the list.
    void active.current?.scrollIntoView({ block: "nearest" });
  }, [activeIndex]);
  // A press also ends in a click.
  const choose = (candidate: ComposerReference) => {
    if (hasChosen.current) return;
    hasChosen.current = true;
    onChoose(candidate);
  };
  return candidates.map((candidate, index) => (
    <button
      key={candidate.id}
      ref={index === activeIndex ? active : undefined}
      type="button"
      tabIndex={-1}
      aria-current={index === activeIndex}
      className={cn(
        "flex w-full items-center gap-2 rounded-lg px-2 py-1.5 text-left hover:bg-(--canvas-hover)",
        index === activeIndex && "bg-(--canvas-active)",
      )}
      onPointerDown={(event) => {
        // Cancelling the press doesn't cancel the click that follows, so both handlers go through
        // the same guard. The click handler also serves activation without a pointer.
        event.preventDefault();
        choose(candidate);
      }}
      onClick={() => choose(candidate)}
    >
      <MentionCandidateThumb {...candidate} />
      <span className="min-w-0">
        <span className="block truncate font-semibold text-[13px] leading-5">{candidate.label}</span>
        <span className="block truncate text-(--canvas-muted) text-xs">{candidate.text || candidate.title}</span>
      </span>
    </button>
  ));
}
