/*
 * Shows one entity as a card: a picture or a placeholder, its name, a count of ready pictures and
 * a dot for each of its first slots. Everything is derived from the entity's refs on each render,
 * and the card keeps no state. Opening and removing are left to the parent through the two
 * callbacks.
 */
import { Image, LoaderCircle, RefreshCw, Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import type { ScriptEntity } from "../../types/script.ts";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { SlotPicture } from "../entities/entity-picture.tsx";
import { slotLabel } from "./slot-label.ts";

/**
 * Looked up by a slot's state, so a new state needs an entry here.
 */
const DOTS = { ready: "bg-success", queued: "animate-pulse bg-info", empty: "bg-border-strong" } as const;
/**
 * Limits the dots alone. With six slots the card shows four dots, while the count still says a
 * total of six.
 */
const MOST_DOTS = 4;

/**
 * Built from spans because it is shown inside a button, where HTML allows no block elements such
 * as div.
 */
const Place = ({ icon, text }: { icon: ReactNode; text: string }) => (
  <span className="flex flex-col items-center gap-1.5 text-muted-foreground text-xs">
    {icon}
    {text}
  </span>
);

interface EntityCardProps {
  entity: ScriptEntity;
  /**
   * Called by the card itself and by its regenerate button, which starts nothing on its own.
   */
  onOpen(): void;
  onRemove(): void;
}

/** A character, scene or prop with its first picture. */
export function EntityCard({ entity, onOpen, onRemove }: EntityCardProps) {
  const { t } = useTranslation();
  const { name, refs, appearance, role } = entity;
  // Keeps the order of refs, so the card shows the first slot that is ready, not necessarily the
  // first slot: with queued, ready, ready it is the second.
  const ready = refs.filter(({ state }) => state === "ready");
  // Decides the placeholder only while no picture is ready. Once one is, a further queued slot
  // shows just as a pulsing dot.
  const isComing = refs.some(({ state }) => state === "queued");
  const image = <Image className="size-6" strokeWidth={1.5} aria-hidden />;
  // Serves twice: where nothing is ready or queued, and as the fallback given to SlotPicture.
  const empty = <Place icon={image} text={t("canvas.scriptAssets.previewEmpty")} />;
  const place = isComing ? (
    <Place
      icon={<LoaderCircle className="size-5 animate-spin" aria-hidden />}
      text={t("canvas.scriptAssets.previewGenerating")}
    />
  ) : (
    empty
  );
  // The two small buttons lie beside the large one, not in it, as a button must not contain
  // another. They are hidden by opacity, so they can still take keyboard focus, and focus-within
  // then shows them.
  return (
    <div className="group relative rounded-xl border border-border bg-background transition-colors hover:border-ring">
      <button
        type="button"
        className={cn("flex w-full flex-col overflow-hidden rounded-[inherit] text-left", FOCUS_RING)}
        onClick={onOpen}
      >
        <span className="flex aspect-4/3 w-full items-center justify-center overflow-hidden bg-item-hover">
          {ready[0] ? <SlotPicture slot={ready[0]} fallback={empty} /> : place}
        </span>
        <span className="grid w-full gap-0.5 p-2.5">
          <span className="flex items-baseline gap-2">
            <span className="min-w-0 flex-1 truncate font-medium text-[13px]">{name}</span>
            <span className="shrink-0 text-[11px] text-muted-foreground tabular-nums">
              {t("canvas.scriptAssets.cardRefCount", { ready: ready.length, total: refs.length })}
            </span>
          </span>
          <span className="truncate text-muted-foreground text-xs">{appearance || role || "—"}</span>
          <span className="mt-1 flex gap-1">
            {refs.slice(0, MOST_DOTS).map((slot) => (
              <span
                key={slot.id}
                title={slotLabel(slot, t)}
                className={cn("size-1.5 rounded-full", DOTS[slot.state])}
              />
            ))}
          </span>
        </span>
      </button>
      <span className="absolute top-2 right-2 flex gap-1 opacity-0 focus-within:opacity-100 group-hover:opacity-100">
        <IconButton
          icon={RefreshCw}
          size="sm"
          label={t("canvas.scriptAssets.regenerate")}
          className="bg-background/90"
          onClick={onOpen}
        />
        <IconButton
          icon={Trash2}
          size="sm"
          label={`${t("canvas.scriptAssets.remove")}: ${name}`}
          className="bg-background/90"
          onClick={onRemove}
        />
      </span>
    </div>
  );
}
