/*
 * Shows one shot large, with its film, its still or a panel for the next step, and the player's
 * controls below. The work says what exists; what turns out to be missing or broken when loaded is
 * then taken away again, so the stage falls from film to still to panel. The sequence ties it
 * together: the video element attaches itself to it, clicks toggle it, and its broken film comes
 * back here through the store. Full screen restyles the same elements instead of drawing new ones,
 * so a film plays on through the change.
 */
import { X } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { useStore } from "zustand";
import { type Medium, useShownMedium } from "../../canvas/nodes/bodies/canvas-image.tsx";
import { useCover } from "../../canvas/open/view/use-cover.ts";
import { filmOf, pictureOf } from "../../canvas/script/medium-of.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { Button } from "../../ui/controls/button.tsx";
import { cn } from "../../ui/controls/cn.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { Z_LAYERS } from "../../ui/controls/layers.ts";
import { Tag } from "../../ui/controls/tag.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { playableFilm, type ShotWork } from "../compose/shot-works.ts";
import { PlayerControls } from "./player-controls.tsx";
import type { Sequence } from "./sequence.ts";
import { shotMetaLine } from "./shot-times.ts";
import { coverOf, PickButtons, type StageActions, type StageCover, StagePanel } from "./stage-panel.tsx";
import { useFullscreen } from "./use-fullscreen.ts";

/**
 * One constant object, so that a shot without a frame passes the same value at each drawing.
 */
const NOTHING: Medium = {};
/** Leaves room for the shots below, so that nobody scrolls between them and their film. */
const STAGE_HEIGHT = "max(240px, min(58vh, 740px, 100vh - 465px))";

/**
 * Copies only what is there, so that an absent reference or address doesn't become a key with an
 * undefined value.
 */
function frameMedium(frame: CanvasNode): Medium {
  const { assetRef, url } = pictureOf(frame.metadata);
  return { ...(assetRef && { assetRef }), ...(url && { content: url }) };
}

function Film({ film, sequence }: { film: CanvasNode; sequence: Sequence }) {
  const { url, isMissing, onError } = useShownMedium(film.metadata);
  // Between two films the screen would be black for a moment.
  const first = useCover(filmOf(film.metadata));
  // Tells the sequence once the file is known to be missing. It then counts the shot as one
  // without a film, runs the clock for its seconds, and the stage drops this component.
  useEffect(() => {
    if (isMissing) sequence.skipFilm();
  }, [isMissing, sequence]);
  if (!url) return null;
  // Attach returns how to let the element go, and React calls that when the element is removed. It
  // is passed as it is: an arrow function written here would be new at each drawing, and the film
  // would be detached and attached again. The key makes a new element for a new address, so the
  // old one's events can't reach the next film.
  return (
    // biome-ignore lint/a11y/useMediaCaption: a film of the user has none
    <video
      key={url}
      ref={sequence.attach}
      src={url}
      poster={first || undefined}
      playsInline
      className="absolute inset-0 size-full object-contain"
      onError={onError}
    />
  );
}

interface ShotStageProps {
  work: ShotWork;
  /** Whether films begin with storyboard images. */
  hasFrames: boolean;
  sequence: Sequence;
  actions: StageActions;
  /** What stands beside the controls while the stage isn't full screen. */
  tools(cover: StageCover | undefined): ReactNode;
}

/** Shows the film of a shot, else its storyboard image, else what is to be done next. */
export function ShotStage({ work, hasFrames, sequence, actions, tools }: ShotStageProps) {
  // Below, full screen only changes classes and hides parts around the player; the outer element
  // and the one with the film keep their places in the tree.
  const { t } = useTranslation();
  const layer = useRef<HTMLDivElement>(null);
  const [isFull, setFull] = useState(false);
  const isActive = useFullscreen(layer, { isOpen: isFull, onClose: () => setFull(false), sequence });
  // These two are read one at a time, so that the stage isn't drawn again whenever the elapsed
  // time changes.
  const isEnded = useStore(sequence.store, (state) => state.isEnded);
  const broken = useStore(sequence.store, (state) => state.brokenFilm);

  const { shot, frame, filmState } = work;
  const made = playableFilm(work);
  // Needs a film to compare: without that check, no film and nothing broken would both be
  // undefined and count as a match.
  const isBroken = made !== undefined && made.id === broken;
  const film = isBroken ? undefined : made;
  const hasFrame = frame !== undefined && work.frameState === "ready";
  // Hooks must run at each drawing, so without a ready frame this one gets an empty medium instead
  // of being skipped.
  const still = useShownMedium(hasFrame ? frameMedium(frame) : NOTHING);
  const isStill = !film && hasFrame && !still.isMissing;
  // A frame whose file can't be found counts as none, so that the panel treats it as one still to
  // be made, though its node says it is ready.
  const frameState = hasFrame && still.isMissing ? "none" : work.frameState;
  const cover = coverOf({ ...work, frameState }, { isEnded, isBroken, hasFrames, hasMedia: Boolean(film) || isStill });

  // Wraps an action so that it first leaves full screen. It runs after the browser has left, and
  // also if leaving was refused, so that a click is never lost.
  const leaving = (run: () => void) => () => {
    setFull(false);
    // Until then a dialog could not take the focus.
    if (document.fullscreenElement) void document.exitFullscreen().then(run, run);
    else run();
  };
  const own: StageActions = {
    generateFilm: leaving(actions.generateFilm),
    generateFrame: leaving(actions.generateFrame),
    // The kind is known only when the button is pressed, so the wrapper is made and called at
    // once.
    pickFrame: (kind) => leaving(() => actions.pickFrame(kind))(),
  };
  // The size is that of what is shown: the film's, else the still's. If either number is missing
  // or 0, the heading has a text instead.
  const { naturalWidth, naturalHeight } = (film ?? (isStill ? frame : undefined))?.metadata ?? {};
  const fades = cn("transition-opacity duration-300", !isActive && "opacity-0");
  // A double click also sends two single clicks, so the sequence is toggled twice and a playing
  // film still plays when full screen opens. The negative tab index lets code give the layer the
  // focus without adding a stop for the tab key.
  return (
    <div
      ref={layer}
      tabIndex={-1}
      {...(isFull && { role: "dialog", "aria-modal": true, "aria-label": t("canvas.scriptCompose.fullscreen") })}
      className={cn("outline-none", isFull ? "dark fixed inset-0 bg-black text-foreground" : "grid grid-cols-1 gap-3")}
      style={isFull ? { zIndex: Z_LAYERS.dialog, cursor: isActive ? undefined : "none" } : undefined}
    >
      {!isFull && (
        <div className="flex min-h-7 flex-wrap items-center gap-x-2 gap-y-1.5">
          <div className="flex min-w-0 flex-1 basis-88 items-center gap-2">
            <h2 className="min-w-0 truncate font-medium">
              {t("canvas.scriptCompose.previewLabel", { no: shot.no, meta: shotMetaLine(shot) })}
            </h2>
            <span className="shrink-0 text-muted-foreground text-xs tabular-nums">
              {naturalWidth && naturalHeight
                ? `${naturalWidth} × ${naturalHeight}`
                : t("canvas.scriptCompose.previewRes")}
            </span>
            {isStill && <Tag tone="info">{t("canvas.scriptCompose.firstFrameBadge")}</Tag>}
            {film && <Tag>{t("canvas.scriptCompose.videoFirstFrame")}</Tag>}
            {isStill && filmState === "generating" && (
              <Tag tone="warning">{t("canvas.scriptCompose.videoDegradedGenerating")}</Tag>
            )}
            {isStill && filmState === "failed" && (
              <Tag tone="danger">{t("canvas.scriptCompose.videoDegradedFailed")}</Tag>
            )}
          </div>
          {hasFrames && !cover && (
            <div className="flex shrink-0 gap-1.5">
              <PickButtons onPick={own.pickFrame} />
              {isStill && (
                <Button variant="secondary" size="sm" onClick={own.generateFrame}>
                  {t("canvas.scriptCompose.sbRegenerate")}
                </Button>
              )}
            </div>
          )}
        </div>
      )}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the same can be done with the buttons below */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the same */}
      <div
        className={cn(
          "dark overflow-hidden bg-black text-foreground",
          isFull ? "absolute inset-0" : "relative aspect-video w-full rounded-2xl",
        )}
        style={isFull ? undefined : { maxHeight: STAGE_HEIGHT }}
        onClick={sequence.toggle}
        onDoubleClick={() => setFull(true)}
      >
        {film && <Film key={film.id} film={film} sequence={sequence} />}
        {isStill && still.url && (
          <img
            src={still.url}
            alt=""
            draggable={false}
            className="absolute inset-0 size-full object-contain"
            onError={still.onError}
          />
        )}
        {cover && (
          <StagePanel
            cover={cover}
            work={{ ...work, frameState }}
            hasFrames={hasFrames}
            actions={own}
            onReplay={sequence.replay}
          />
        )}
      </div>
      {isFull && (
        <IconButton
          icon={X}
          label={t("canvas.scriptCompose.exitFullscreen")}
          size="lg"
          className={cn("absolute top-5 right-5 bg-black/50", fades)}
          onClick={() => setFull(false)}
        />
      )}
      {/* The controls stay the same ones, with the focus that they have. */}
      <div
        className={isFull ? cn("absolute inset-x-0 bottom-0 bg-linear-to-t from-black/85 px-8 pt-14 pb-6", fades) : ""}
      >
        {isFull && (
          <p className="mb-3 text-center text-muted-foreground text-xs">{t("canvas.scriptCompose.keyboardHint")}</p>
        )}
        <PlayerControls sequence={sequence} isFullscreen={isFull} onFullscreen={setFull}>
          {!isFull && tools(cover)}
        </PlayerControls>
      </div>
    </div>
  );
}
