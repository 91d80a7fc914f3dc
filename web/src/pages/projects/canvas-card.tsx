/*
 * Shows one canvas of a project as a card that links to it, and swaps the card for a small form
 * while the canvas is being renamed. The parent decides which card is renaming: the pen button
 * reports the canvas id through `onRename`, and finishing or cancelling reports null. Renaming and
 * deleting go straight to the project store.
 */
import { Check, PenLine, Trash2, X } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import { useAssetLibraryStore } from "../../generation/library/asset-library-store.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { Canvas } from "../../types/canvas.ts";
import { cn } from "../../ui/controls/cn.ts";
import { confirm } from "../../ui/controls/confirm.tsx";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { Input } from "../../ui/controls/input.tsx";
import { notify } from "../../ui/controls/notify.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";

/**
 * Shared by the card and the rename form, so both have the same height and the grid doesn't jump
 * when one replaces the other.
 */
const CARD = "group relative flex h-20 items-center rounded-2xl border border-border bg-card transition-colors";

export function CanvasCard({
  projectId,
  canvas,
  isLast,
  renaming,
  onRename,
}: {
  projectId: string;
  canvas: Canvas;
  /** A project keeps at least one canvas. */
  isLast: boolean;
  renaming: boolean;
  /**
   * Takes the id of the canvas to rename, or null to end renaming.
   */
  onRename: (canvasId: string | null) => void;
}) {
  const { t } = useTranslation();
  // No hook may follow this return, or the number of hooks would change between renders when
  // `renaming` flips.
  if (renaming) return <RenameForm projectId={projectId} canvas={canvas} onDone={() => onRename(null)} />;

  // An empty canvas is deleted without asking, since it has no nodes to lose. Otherwise the
  // deletion waits for the user's confirmation.
  const remove = async () => {
    const isEmpty = canvas.nodes.length === 0;
    const confirmed =
      isEmpty ||
      (await confirm({
        title: t("canvas.canvas.deleteConfirmTitle", { title: canvas.title }),
        description: t("canvas.canvas.deleteConfirmDescription"),
        confirmText: t("common.delete"),
        danger: true,
      }));
    if (!confirmed) return;
    // The canvas has to leave the store before the image cleanup runs, so that the cleanup no
    // longer finds it there.
    useProjectStore.getState().deleteCanvas(projectId, canvas.id);
    useAssetLibraryStore.getState().cleanupImages();
    notify("success", t("canvas.canvas.deleted"));
  };
  return (
    <article className={cn(CARD, "hover:border-border-strong")}>
      <Link
        to={`/canvas/${projectId}/${canvas.id}`}
        className={cn("flex size-full min-w-0 flex-col justify-center rounded-2xl px-5 pr-24", FOCUS_RING)}
      >
        <span className="truncate font-medium">{canvas.title}</span>
        <span className="mt-0.5 truncate text-muted-foreground text-xs">
          {t("canvas.canvas.stats", { nodes: canvas.nodes.length, connections: canvas.connections.length })}
        </span>
      </Link>
      <div className="absolute right-4 flex gap-1.5 opacity-0 transition-opacity group-focus-within:opacity-100 group-hover:opacity-100">
        <IconButton icon={PenLine} label={t("common.edit")} onClick={() => onRename(canvas.id)} />
        {/* A disabled button shows no tooltip of its own. */}
        <span title={isLast ? t("canvas.canvas.lastCanvasHint") : undefined}>
          <IconButton
            icon={Trash2}
            variant="danger"
            label={t("common.delete")}
            disabled={isLast}
            onClick={() => void remove()}
          />
        </span>
      </div>
    </article>
  );
}

/**
 * Edits a local draft of the title, which reaches the store only on saving. It is mounted anew
 * each time renaming starts, so a cancelled draft doesn't come back.
 */
function RenameForm({ projectId, canvas, onDone }: { projectId: string; canvas: Canvas; onDone: () => void }) {
  const { t } = useTranslation();
  // Read at mount only. A title that changes elsewhere during renaming doesn't overwrite what the
  // user is typing.
  const [title, setTitle] = useState(canvas.title);
  const save = () => {
    // Stores the title first, then ends renaming, so the card that returns already shows the new
    // name.
    useProjectStore.getState().renameCanvas(projectId, canvas.id, title);
    onDone();
  };
  return (
    <article className={cn(CARD, "gap-1.5 px-4")}>
      <Input
        autoFocus
        aria-label={t("canvas.canvas.newName")}
        value={title}
        onFocus={(event) => event.currentTarget.select()}
        onChange={(event) => setTitle(event.target.value)}
        onKeyDown={(event) => {
          // During input method composition, Enter and Escape accept or drop a candidate and must
          // not save or cancel the renaming.
          if (event.nativeEvent.isComposing) return;
          if (event.key === "Enter") save();
          if (event.key === "Escape") onDone();
        }}
      />
      <IconButton icon={Check} label={t("canvas.project.saveName")} onClick={save} />
      <IconButton icon={X} label={t("canvas.project.cancelRename")} onClick={onDone} />
    </article>
  );
}
