/*
 * Draws one shot of the strip as a button: its picture with badges on top, marks for its entities
 * and sounds, and its description. Picture chooses between film, storyboard image and a
 * placeholder icon, while FrameTile derives the badge, the spinner and the texts from the same
 * film and frame states. The tile keeps no state of its own. A click passes the shot's id to
 * onSelect, and the strip finds the active tile by the same id in data-frame-shot-id.
 */
import { Check, Clapperboard, ImageOff, LoaderCircle, MessageCircle, Music2, Pencil } from "lucide-react";
import { memo } from "react";
import { filmOf, pictureOf } from "../../canvas/script/medium-of.ts";
import { Cover } from "../../canvas/surface/cover.tsx";
import { isEntityReady } from "../../lib/script/entities.ts";
import { stripTrailingMention } from "../../lib/script/prompts.ts";
import { richTextToPlain } from "../../lib/script/rich-text.ts";
import type { FilmState } from "../../lib/script/shot-nodes.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { ScriptEntity, ScriptShot } from "../../types/script.ts";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { ENTITY_GROUPS } from "../entities/entity-groups.ts";
import { SlotPicture } from "../entities/entity-picture.tsx";

interface FrameTileProps {
  shot: ScriptShot;
  entities: readonly ScriptEntity[];
  /**
   * The first of the shot's films, in whatever state; filmState decides whether it is shown.
   */
  film: CanvasNode | undefined;
  filmState: FilmState;
  /** Its storyboard image, once it is ready. */
  frame: CanvasNode | undefined;
  /**
   * FrameStrip passes no frame while this is true, since both come from the one frame state.
   */
  isFrameComing: boolean;
  isActive: boolean;
  onSelect(shotId: string): void;
}

const MARK = "flex size-5 shrink-0 items-center justify-center overflow-hidden rounded-full border";

/** Who is in a shot. One without a picture is marked: the film won't know what it looks like. */
function EntityMark({ entity, id }: { entity: ScriptEntity | undefined; id: string }) {
  // A reference whose entity isn't found still gets a mark: the icon of the character group, the
  // bare id as its title and the warning border.
  const { icon: Icon, chip } = ENTITY_GROUPS[entity?.group ?? "character"];
  const isReady = entity !== undefined && isEntityReady(entity);
  // The first ready slot gives the picture; without one the icon of the group stands in.
  const slot = entity?.refs.find(({ state }) => state === "ready");
  const icon = <Icon className="size-3" aria-hidden />;
  return (
    <span
      title={`${entity?.name ?? id} · ${isReady ? "✓" : "⚠"}`}
      className={cn(MARK, chip, isReady ? "border-border" : "border-warning")}
    >
      {slot ? <SlotPicture slot={slot} fallback={icon} /> : icon}
    </span>
  );
}

function Picture({
  film,
  filmState,
  frame,
  isFrameComing,
  shot,
  entities,
}: Omit<FrameTileProps, "isActive" | "onSelect">) {
  // A reference to an entity that isn't in the list counts as not ready. With no references at all
  // the result is true, so such a shot gets the clapperboard and not the pencil.
  const isReady = shot.entityRefs.every((id) => entities.some((entity) => entity.id === id && isEntityReady(entity)));
  // Being composed comes first: the check is shown even if an entity of the shot isn't ready.
  const Icon = shot.composed ? Check : isReady ? Clapperboard : Pencil;
  // The sign of what is being made stands there.
  const isFree = filmState !== "generating" && !isFrameComing;
  // False while something is being made, so that no icon lies under the spinner, which sits in the
  // same spot.
  const empty = isFree && <Icon className="size-5 text-muted-foreground" strokeWidth={1.5} aria-hidden />;
  // A ready film hides the storyboard image. In any other state the film is passed over, so the
  // frame stays visible while a film is generating or after it has failed.
  if (film && filmState === "ready") {
    return (
      <Cover
        medium={filmOf(film.metadata)}
        fallback={<ImageOff className="size-5 text-muted-foreground" aria-hidden />}
      />
    );
  }
  return frame ? <Cover medium={pictureOf(frame.metadata)} fallback={empty} /> : empty;
}

/** A shot on the strip. Others that change don't draw it again. */
export const FrameTile = memo(function FrameTile(props: FrameTileProps) {
  // memo compares the props by identity, so shot, entities, film, frame and onSelect must keep
  // their references while nothing in them changes, or each tile is drawn again with the strip.
  const { shot, entities, filmState, frame, isFrameComing, isActive, onSelect } = props;
  const { t } = useTranslation();
  const { shotId, no, shotSize, movement, duration, mood, entityRefs, sfxAudio, dialogueAudio } = shot;
  const isComing = filmState === "generating" || isFrameComing;
  // Marks the picture as a storyboard image for as long as no ready film takes its place.
  const isStill = frame !== undefined && filmState !== "ready";
  // Mentions are replaced by nothing here, as the marks below show the entities. If that leaves no
  // text, the plain description is used, and a dash if nothing is left of that either.
  const plain = richTextToPlain(shot.descriptionRich, () => "") || shot.description;
  const description = stripTrailingMention(plain) || "—";
  // A duration of 0 gives false and drops out together with the empty texts, while 5 gives 5s.
  const taken = [shotSize, movement, duration > 0 && `${duration}s`, mood].filter(Boolean);
  // The order decides. A failed film is named even while a new frame is being made, although the
  // spinner turns then too; the check needs a composed shot with neither of these.
  const [state, colour] =
    filmState === "failed"
      ? [t("canvas.scriptCompose.versionFailed"), "bg-danger text-white"]
      : isComing
        ? [t("canvas.scriptCompose.versionGenerating"), "bg-black/65 text-amber-300"]
        : shot.composed
          ? ["✓", "bg-black/65 text-emerald-300"]
          : [t("canvas.scriptCompose.draftState"), "bg-black/65 text-white/75"];
  // A sound that the shot lacks is still listed here and is skipped when the marks are drawn.
  const sounds = [
    { sound: sfxAudio, label: t("canvas.scriptStudio.chipLabelSfx"), Icon: Music2 },
    { sound: dialogueAudio, label: t("canvas.scriptStudio.chipLabelDialogue"), Icon: MessageCircle },
  ];
  return (
    <button
      type="button"
      data-frame-shot-id={shotId}
      aria-current={isActive}
      className={cn(
        "flex w-37 shrink-0 flex-col gap-1.5 rounded-xl p-1.5 text-left transition-colors hover:bg-item-hover min-[1200px]:w-42.5",
        isActive && "bg-item-active ring-2 ring-foreground/80 ring-inset",
        FOCUS_RING,
      )}
      onClick={() => onSelect(shotId)}
    >
      <span className="relative flex aspect-video w-full items-center justify-center overflow-hidden rounded-lg bg-item-hover">
        <Picture {...props} />
        <span className="absolute top-1 left-1 rounded bg-black/65 px-1.5 font-medium text-[11px] text-white tabular-nums leading-4">
          {no}
        </span>
        <span className={cn("absolute top-1 right-1 rounded px-1.5 font-medium text-[10px] leading-4", colour)}>
          {state}
        </span>
        {isComing && (
          <LoaderCircle
            className={cn(
              "absolute size-6 animate-spin",
              frame || filmState === "ready" ? "text-white drop-shadow-sm" : "text-muted-foreground",
            )}
            aria-hidden
          />
        )}
        {isStill && (
          <span className="absolute top-6 left-1 rounded bg-black/65 px-1.5 text-[10px] text-white leading-4">
            {t("canvas.scriptCompose.sbBadge")}
          </span>
        )}
        {/* What has no room in the line goes whole. */}
        <span className="absolute inset-x-1 bottom-1 flex h-4 flex-wrap gap-1 overflow-hidden">
          {taken.map((text) => (
            <span
              key={String(text)}
              className="max-w-full truncate rounded bg-black/55 px-1 text-[10px] text-white leading-4"
            >
              {text}
            </span>
          ))}
        </span>
      </span>
      <span className="flex h-5 items-center gap-1 overflow-hidden px-0.5">
        {entityRefs.length === 0 && (
          <span className="text-[11px] text-muted-foreground">{t("canvas.scriptAssets.noSource")}</span>
        )}
        {entityRefs.map((id) => (
          <EntityMark key={id} id={id} entity={entities.find((entity) => entity.id === id)} />
        ))}
        {sounds.map(
          ({ sound, label, Icon }) =>
            sound && (
              <span
                key={label}
                title={`${label}：${sound.name}`}
                className={cn(MARK, "border-border text-muted-foreground")}
              >
                <Icon className="size-3" aria-hidden />
              </span>
            ),
        )}
      </span>
      <span className="line-clamp-1 px-0.5 text-xs leading-4 min-[1200px]:line-clamp-2" title={description}>
        {description}
      </span>
    </button>
  );
});
