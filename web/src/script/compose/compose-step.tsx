/*
 * Lays out the step in which shots get their frames and films: a stage for the active shot, a
 * strip of all shots, the prompt of the active one and a footer. useShotWorks says how far each
 * shot is, and useSequenceOf feeds that to one player sequence, whose current shot becomes the
 * active one here and the selected one in the studio. The strip and the prompt card move the
 * sequence rather than the selection. A request to make or pick something becomes a question in
 * state, which ComposeDialog asks and carries out.
 */
import { CirclePlay, Clapperboard, Images } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useStore } from "zustand";
import { useShallow } from "zustand/react/shallow";
import { isConfirmed } from "../../canvas/script/script-shot.ts";
import { switchShotFilm } from "../../canvas/script/shot-films.ts";
import { getModelName } from "../../generation/config/model-refs.ts";
import { imageGenMetadataPatch } from "../../lib/script/generation-templates.ts";
import type { ScriptRecord } from "../../types/script.ts";
import { Button } from "../../ui/controls/button.tsx";
import { EmptyState } from "../../ui/controls/empty-state.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { FetchButton } from "../player/fetch-button.tsx";
import { createSequence, type Sequence } from "../player/sequence.ts";
import { ShotStage } from "../player/shot-stage.tsx";
import { shotSeconds } from "../player/shot-times.ts";
import type { StageActions } from "../player/stage-panel.tsx";
import { useStudio } from "../studio-context.ts";
import { ComposeDialog, type ComposeQuestion } from "./compose-dialog.tsx";
import { ComposeFooter } from "./compose-footer.tsx";
import { FrameStrip } from "./frame-strip.tsx";
import { PromptCard } from "./prompt-card.tsx";
import { playableFilm, type ShotWork, useShotWorks } from "./shot-works.ts";
import { VersionSwitcher } from "./version-switcher.tsx";

/** Plays the shots as they are now, and keeps the one that it shows selected in the studio. */
function useSequenceOf(works: readonly ShotWork[]): { sequence: Sequence; active: ShotWork | undefined } {
  const { shot, selectShot } = useStudio();
  // Made once by the initializer, starting at the shot that is selected in the studio at that
  // moment; later selections there aren't passed to it from here.
  const [sequence] = useState(() => createSequence(shot?.shotId));
  // Keeps the sequence in step with the order, length and film of the shots. A shot without a
  // playable film is still listed, with an undefined filmId.
  useEffect(() => {
    sequence.show(
      works.map((work) => ({
        shotId: work.shot.shotId,
        seconds: shotSeconds(work.shot),
        filmId: playableFilm(work)?.id,
      })),
    );
  }, [works, sequence]);
  // The effect does nothing but return stop as its cleanup, so playing ends when the step is left.
  useEffect(() => sequence.stop, [sequence]);
  const shotId = useStore(sequence.store, (state) => state.shotId);
  // The sequence leads and the studio follows, so within this step a shot is changed through the
  // sequence.
  useEffect(() => selectShot(shotId), [shotId, selectShot]);
  // An id that the works don't hold, such as that of a shot removed since, falls back to the first
  // shot. Without works this is undefined.
  const active = works.find((work) => work.shot.shotId === shotId) ?? works[0];
  // Holds what was active when the effect below last ran; a ref, so that writing it doesn't cause
  // another render.
  const last = useRef(active);
  useEffect(() => {
    const before = last.current;
    last.current = active;
    // Without this check, going from shot 1, still generating, to shot 2, long ready, would look
    // like a film that has just arrived and would start it.
    const isSame = before?.shot.shotId === active?.shot.shotId;
    // Whoever waits for a film wants to see it.
    if (isSame && before?.filmState === "generating" && active?.filmState === "ready") sequence.playArrived();
  }, [active, sequence]);
  return { sequence, active };
}

/** How storyboard images are made, when the agent has said so. */
function imageGenCaption({ template }: ScriptRecord): string {
  const { model, size, quality, background, count } = imageGenMetadataPatch(template?.imageGen);
  // Parts that aren't set drop out: a size of 1024x1024 and a count of 4 alone give "1024x1024 ·
  // ×4". With nothing set the text is empty, and the caption isn't drawn.
  return [model && getModelName(model), size, quality, background, count && `×${count}`].filter(Boolean).join(" · ");
}

function Strip({ works, sequence, active, onGenerateAll }: StripProps) {
  const { t } = useTranslation();
  const { script } = useStudio();
  // The selector yields a boolean, so the strip isn't drawn again for other changes in the store,
  // such as a move to the next shot.
  const isReel = useStore(
    sequence.store,
    useShallow(({ mode, isPlaying }) => mode === "seq" && isPlaying),
  );
  // Unless the template puts the storyboard first, the count stays 0 and the batch button is
  // hidden.
  const pending = script.template?.storyboardFirst ? pendingFrames(works).length : 0;
  return (
    <section className="grid grid-cols-1 gap-2">
      <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
        <div className="min-w-0 flex-1 basis-60">
          <h2 className="font-medium text-[13px]">{t("canvas.scriptCompose.frameStrip")}</h2>
          <p className="truncate text-muted-foreground text-xs">{t("canvas.scriptCompose.frameStripHint")}</p>
        </div>
        <div className="flex flex-wrap gap-x-3 gap-y-2">
          {pending > 0 && (
            <Button variant="outline" onClick={onGenerateAll}>
              <Images aria-hidden />
              {t("canvas.scriptCompose.sbBatchButton", { count: pending })}
            </Button>
          )}
          <Button variant="secondary" onClick={sequence.playAll}>
            <CirclePlay aria-hidden />
            {t(isReel ? "canvas.scriptCompose.reelPlaying" : "canvas.scriptCompose.reelButton")}
          </Button>
        </div>
      </div>
      <FrameStrip works={works} active={active} onSelect={sequence.select} />
    </section>
  );
}
interface StripProps {
  works: readonly ShotWork[];
  sequence: Sequence;
  /**
   * The id of the active shot, not its position.
   */
  active: string;
  onGenerateAll(): void;
}

/**
 * Shots whose frame is missing or has failed, in the order of the works. One that is generating is
 * left out, so that a batch doesn't ask for it a second time.
 */
const pendingFrames = (works: readonly ShotWork[]): string[] =>
  works.flatMap(({ frameState, shot }) => (frameState === "none" || frameState === "error" ? [shot.shotId] : []));

/** Checks the prompt of each shot, makes frames and films, and plays them. */
export function ComposeStep() {
  const { t } = useTranslation();
  const { host, nodeId, script, openStep } = useStudio();
  const { works, generating } = useShotWorks();
  const { sequence, active } = useSequenceOf(works);
  // A question mounts ComposeDialog and null removes it, so a dialog opened anew starts with a new
  // record of what is missing.
  const [question, setQuestion] = useState<ComposeQuestion | null>(null);
  const hasFrames = script.template?.storyboardFirst ?? false;

  // Stands after the hooks, which must run in the same order on every render. Below this point
  // there is a shot to show.
  if (!active) {
    return (
      <EmptyState
        icon={Clapperboard}
        title={t("canvas.scriptCompose.emptyShots")}
        action={
          <Button className="mt-2" onClick={() => openStep(1)}>
            {t("canvas.scriptStudio.stepShots")}
          </Button>
        }
        className="flex-1 rounded-2xl border border-border-strong border-dashed"
      />
    );
  }
  const { shot, films, filmState } = active;
  const { shotId } = shot;
  const isGenerating = filmState === "generating";
  // A place that was made for the first film holds none yet.
  const hasFilm = films.length > 1 || !["none", "idle"].includes(filmState);
  // Shared by the stage and the buttons in its tools, so both ask for a film under the same
  // condition.
  const actions: StageActions = {
    generateFilm() {
      // With the storyboard first, a film has to wait for a ready frame; until then the user gets
      // a warning and no dialog opens.
      if (hasFrames && active.frameState !== "ready") {
        host.notify("warning", t("canvas.scriptCompose.waitStoryboard"));
      } else setQuestion({ kind: "film", shotId, isAgain: hasFilm });
    },
    generateFrame: () => setQuestion({ kind: "frames", shotId }),
    pickFrame: (source) => setQuestion({ kind: "pick", shotId, source }),
  };
  const caption = hasFrames ? imageGenCaption(script) : "";
  return (
    <div className="flex flex-1 flex-col gap-4">
      <div className="grid items-start gap-5 lg:grid-cols-[minmax(0,1fr)_430px]">
        <div className="grid grid-cols-1 gap-5">
          <ShotStage
            work={active}
            hasFrames={hasFrames}
            sequence={sequence}
            actions={actions}
            tools={(cover) =>
              films.length > 0 && hasFilm ? (
                <>
                  <FetchButton node={films[0]?.node} />
                  <VersionSwitcher
                    films={films}
                    isGenerating={isGenerating}
                    isConfirmed={isConfirmed(shot)}
                    onSwitch={(filmId) => switchShotFilm(host, nodeId, shotId, filmId)}
                    onRegenerate={actions.generateFilm}
                  />
                </>
              ) : (
                isConfirmed(shot) &&
                cover !== "no-film" && (
                  <Button loading={isGenerating} onClick={actions.generateFilm}>
                    {t(isGenerating ? "canvas.scriptCompose.generatingVideo" : "canvas.scriptCompose.generateVideo")}
                  </Button>
                )
              )
            }
          />
          {caption && (
            <p className="text-muted-foreground text-xs" title={t("canvas.scriptCompose.sbImageGenHint")}>
              {t("canvas.scriptCompose.sbImageGenCaption", { params: caption })}
            </p>
          )}
          <Strip
            works={works}
            sequence={sequence}
            active={shotId}
            onGenerateAll={() => setQuestion({ kind: "frames" })}
          />
        </div>
        <PromptCard shot={shot} onStep={sequence.step} />
      </div>
      <ComposeFooter generating={generating} />
      {question && (
        <ComposeDialog question={question} pending={pendingFrames(works)} onClose={() => setQuestion(null)} />
      )}
    </div>
  );
}
