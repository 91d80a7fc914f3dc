/*
 * Draws one reference slot as a card: label, status and remove button on top, then a picture, a
 * spinner or a dashed placeholder, and a menu with three ways to fill the slot. The state that
 * steers all this is the slot's own, unless the node named in failedNodeId is at work. The card
 * changes nothing itself: removing and the menu choices go to the callbacks, and the caller opens
 * what is needed.
 */
import { ImageOff, ImagePlus, LoaderCircle, X } from "lucide-react";
import { useNodeRecords } from "../../canvas/script/use-canvas-nodes.ts";
import { isAtWork } from "../../lib/script/node-picture.ts";
import type { EntityRefSlot } from "../../types/script.ts";
import { Button } from "../../ui/controls/button.tsx";
import { cn } from "../../ui/controls/cn.ts";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../ui/controls/dropdown-menu.tsx";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { SlotPicture } from "../entities/entity-picture.tsx";
import { FetchButton } from "../player/fetch-button.tsx";
import { slotLabel } from "./slot-label.ts";

/**
 * Keyed by the values of a slot's source; as const keeps the texts as literal message keys.
 */
const SOURCES = {
  generated: "canvas.scriptAssets.srcGenerated",
  canvas: "canvas.scriptAssets.srcCanvas",
  library: "canvas.scriptAssets.srcLibrary",
} as const;

/**
 * What the menu can ask for. EntitySlots hands "canvas" and "library" on as the kind of its
 * picture picker, so these two must stay kinds that the picker knows.
 */
export type SlotAction = "generate" | "canvas" | "library";

interface SlotCardProps {
  slot: EntityRefSlot;
  onAction(action: SlotAction): void;
  /**
   * Called at once by the cross, with no question asked by the card.
   */
  onRemove(): void;
}

/** One reference image of a character, scene or prop, and the ways to another one. */
export function SlotCard({ slot, onAction, onRemove }: SlotCardProps) {
  const { t } = useTranslation();
  // A slot without such a node falls back to a string, so the hook below still gets one id on
  // every render and is never called conditionally.
  const { source, failedNodeId = "" } = slot;
  const failed = useNodeRecords([failedNodeId]).get(failedNodeId);
  // A node at work wins over the stored state: a slot stored as ready or empty shows the spinner
  // while its node runs, and goes back to its own state once the node is no longer at work or has
  // no record.
  const state = failed && isAtWork(failed) ? "queued" : slot.state;
  // A ready slot that doesn't say where its picture is from gets a check mark instead of the name
  // of a source.
  const status = {
    ready: source ? t(SOURCES[source]) : "✓",
    queued: "…",
    empty: t("canvas.scriptAssets.noSource"),
  }[state];
  return (
    <div className="grid gap-2 rounded-xl border border-border p-2.5">
      <div className="flex items-center gap-2 text-xs">
        <span className="min-w-0 flex-1 truncate font-medium">{slotLabel(slot, t)}</span>
        <span className="text-muted-foreground">{status}</span>
        <IconButton icon={X} size="sm" label={t("canvas.scriptAssets.removeRef")} onClick={onRemove} />
      </div>
      {state === "ready" && (
        <div className="flex aspect-4/3 items-center justify-center overflow-hidden rounded-lg bg-item-hover">
          <SlotPicture slot={slot} fallback={<ImageOff className="size-5 text-muted-foreground" aria-hidden />} />
        </div>
      )}
      {state === "queued" && (
        <div className="flex aspect-4/3 flex-col items-center justify-center gap-1.5 rounded-lg bg-item-hover text-muted-foreground text-xs">
          <LoaderCircle className="size-5 animate-spin" aria-hidden />
          {t("canvas.scriptAssets.previewGenerating")}
        </div>
      )}
      <FetchButton node={failed} size="sm" />
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          {state === "empty" ? (
            <button
              type="button"
              className={cn(
                "flex aspect-4/3 flex-col items-center justify-center gap-1.5 rounded-lg border border-border-strong border-dashed text-muted-foreground text-xs transition-colors hover:border-ring hover:text-foreground",
                FOCUS_RING,
              )}
            >
              <ImagePlus className="size-5" strokeWidth={1.5} aria-hidden />
              {t("canvas.scriptAssets.pickSource")}
            </button>
          ) : (
            <Button variant="secondary" size="sm">
              {t("canvas.scriptAssets.replaceRef")}
            </Button>
          )}
        </DropdownMenuTrigger>
        <DropdownMenuContent className="w-44">
          <DropdownMenuItem onSelect={() => onAction("generate")}>{t("canvas.scriptAssets.generate")}</DropdownMenuItem>
          <DropdownMenuItem onSelect={() => onAction("canvas")}>{t("canvas.scriptAssets.fromCanvas")}</DropdownMenuItem>
          <DropdownMenuItem onSelect={() => onAction("library")}>
            {t("canvas.scriptAssets.fromLibrary")}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  );
}
