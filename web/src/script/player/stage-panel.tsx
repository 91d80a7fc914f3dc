/*
 * Decides what lies over the picture of a shot and draws it. coverOf turns the state of the film
 * and of the frame, with what the player can show, into one StageCover, or undefined when the
 * picture stays uncovered. StagePanel takes such a cover and picks icon, texts and buttons for it,
 * all set out by Panel. Nothing is kept here: presses go out through StageActions and onReplay,
 * and a new cover has to come in from the caller.
 */
import {
  CircleAlert,
  CirclePlay,
  Clapperboard,
  ImagePlus,
  LoaderCircle,
  type LucideIcon,
  RotateCcw,
} from "lucide-react";
import type { ReactNode } from "react";
import { isConfirmed } from "../../canvas/script/script-shot.ts";
import { Button } from "../../ui/controls/button.tsx";
import { cn } from "../../ui/controls/cn.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { ShotWork } from "../compose/shot-works.ts";
import { FetchButton } from "./fetch-button.tsx";

export interface StageActions {
  generateFilm(): void;
  generateFrame(): void;
  pickFrame(kind: "canvas" | "library"): void;
}

/** What covers the picture: the end, what is being made, or what can be done when there is nothing to see. */
export type StageCover = "ended" | "frame-coming" | "film-coming" | "no-frame" | "broken" | "failed" | "no-film";

interface Shown {
  hasMedia: boolean;
  isEnded: boolean;
  /** There is a film, but its file can't be played. */
  isBroken: boolean;
  hasFrames: boolean;
}

/**
 * The first match wins, so the order is the rule. The end goes before everything, and a frame in
 * the making covers even a picture that is there. Once there is media, neither a film in the
 * making nor a failed one covers it. For example, hasMedia true with filmState "generating" gives
 * undefined, while hasMedia false gives "film-coming". Without hasFrames the state of the frame is
 * never looked at.
 */
export function coverOf({ filmState, frameState }: ShotWork, shown: Shown): StageCover | undefined {
  if (shown.isEnded) return "ended";
  if (shown.hasFrames && frameState === "generating") return "frame-coming";
  if (shown.hasMedia) return undefined;
  if (filmState === "generating") return "film-coming";
  // Asked only after hasMedia, so a caller that reports a broken film must leave hasMedia false,
  // or the cover doesn't appear.
  if (shown.isBroken) return "broken";
  // Takes in a frame that failed as well as one never made; StagePanel tells the two apart by
  // frameState. From here on a missing frame hides a failed film.
  if (shown.hasFrames && frameState !== "ready") return "no-frame";
  return filmState === "failed" ? "failed" : "no-film";
}

/**
 * Returns a fragment, so that the two buttons become direct children of the panel's row and wrap
 * with its others.
 */
export function PickButtons({ onPick }: { onPick: StageActions["pickFrame"] }) {
  const { t } = useTranslation();
  return (
    <>
      <Button variant="secondary" size="sm" onClick={() => onPick("canvas")}>
        {t("canvas.scriptAssets.fromCanvas")}
      </Button>
      <Button variant="secondary" size="sm" onClick={() => onPick("library")}>
        {t("canvas.scriptAssets.fromLibrary")}
      </Button>
    </>
  );
}

interface PanelProps {
  icon: LucideIcon;
  title: string;
  hint?: string | undefined;
  isBusy?: boolean;
  children?: ReactNode;
}

/**
 * The clicks stop here because they would otherwise bubble to the handlers of the elements around
 * the panel. While busy it has the role "status", which lets screen readers announce the text. The
 * row of buttons is always rendered, but disappears when the children come to nothing, as with
 * false.
 */
const Panel = ({ icon: Icon, title, hint, isBusy = false, children }: PanelProps) => (
  // biome-ignore lint/a11y/useKeyWithClickEvents: the same
  // biome-ignore lint/a11y/noStaticElementInteractions: what is pressed here is not meant for the picture below
  <div
    role={isBusy ? "status" : undefined}
    className="absolute inset-0 flex flex-col items-center justify-center gap-2 overflow-y-auto bg-neutral-900/92 p-6 text-center"
    onClick={(event) => event.stopPropagation()}
    onDoubleClick={(event) => event.stopPropagation()}
  >
    <Icon
      className={cn("mb-1 size-8 shrink-0 text-muted-foreground", isBusy && "animate-spin")}
      strokeWidth={1.25}
      aria-hidden
    />
    <p className="font-medium">{title}</p>
    {hint && (
      <p className="line-clamp-4 max-w-96 text-balance text-muted-foreground text-xs leading-relaxed" title={hint}>
        {hint}
      </p>
    )}
    <div className="mt-2 flex flex-wrap justify-center gap-2 empty:hidden">{children}</div>
  </div>
);

interface StagePanelProps {
  cover: StageCover;
  work: ShotWork;
  hasFrames: boolean;
  actions: StageActions;
  onReplay(): void;
}

export function StagePanel({ cover, work, hasFrames, actions, onReplay }: StagePanelProps) {
  const { t } = useTranslation();
  // False without frames, which React renders as nothing, so the cases below can place it without
  // asking again.
  const pick = hasFrames && <PickButtons onPick={actions.pickFrame} />;
  // There is no default: a value added to StageCover needs its own case, or nothing is drawn for
  // it.
  switch (cover) {
    case "ended":
      return (
        <Panel icon={CirclePlay} title={t("canvas.scriptCompose.replayEnded")}>
          <Button onClick={onReplay}>
            <RotateCcw aria-hidden />
            {t("canvas.scriptCompose.replay")}
          </Button>
        </Panel>
      );
    case "frame-coming":
      return (
        <Panel
          icon={LoaderCircle}
          isBusy
          title={t("canvas.scriptCompose.sbStageGenTitle")}
          hint={t("canvas.scriptCompose.sbStageGenSub")}
        />
      );
    case "film-coming":
      return (
        <Panel
          icon={LoaderCircle}
          isBusy
          title={t("canvas.scriptCompose.videoGenerating")}
          hint={t("canvas.scriptCompose.videoGeneratingSub")}
        />
      );
    case "no-frame": {
      // A failed frame and one never made share this cover. The failure changes icon and texts and
      // adds the FetchButton for the node of the frame; generateFrame is offered in both cases.
      const isFailed = work.frameState === "error";
      return (
        <Panel
          icon={isFailed ? CircleAlert : ImagePlus}
          title={t(isFailed ? "canvas.scriptCompose.sbError" : "canvas.scriptCompose.sbStageNoneTitle")}
          hint={t(isFailed ? "canvas.scriptCompose.sbErrorHint" : "canvas.scriptCompose.sbInputHint")}
        >
          {isFailed && <FetchButton node={work.frame} size="sm" />}
          {pick}
          <Button size="sm" onClick={actions.generateFrame}>
            {t(isFailed ? "canvas.scriptCompose.sbRegenerate" : "canvas.scriptCompose.sbGenerate")}
          </Button>
        </Panel>
      );
    }
    case "failed": {
      // With no film in the list, or no details on the first one, this is undefined and the panel
      // leaves the hint out.
      const details = work.films[0]?.node.metadata.errorDetails;
      const title = t("canvas.scriptCompose.videoErrorPrefix");
      return (
        <Panel icon={CircleAlert} title={title} hint={details}>
          {pick}
        </Panel>
      );
    }
    case "broken":
      return (
        <Panel icon={CircleAlert} title={t("canvas.fileNode.unavailable")}>
          {pick}
        </Panel>
      );
    case "no-film": {
      // Only a confirmed shot gets the button that makes the film. Any other gets a hint in its
      // place, while the pick buttons depend on hasFrames alone.
      const isReady = isConfirmed(work.shot);
      const title = isReady
        ? "canvas.scriptCompose.previewPlaceholderConfirmed"
        : "canvas.scriptCompose.previewPlaceholderShort";
      return (
        <Panel icon={Clapperboard} title={t(title)} hint={isReady ? undefined : t("canvas.scriptCompose.mustSeeHint")}>
          {pick}
          {isReady && <Button onClick={actions.generateFilm}>{t("canvas.scriptCompose.generateVideo")}</Button>}
        </Panel>
      );
    }
  }
}
