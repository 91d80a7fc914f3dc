/*
 * Renders the card in which one shot's video prompt is written, confirmed and stepped through,
 * with a button that hands the composing to the director. Edits go out through updateShot of the
 * studio context and come back in the shot prop, so the text fields keep no copy here. Only the
 * first prompt of a shot takes another way: an effect writes it into the script node through
 * host.setNodes. PromptCard keys the editor by shotId, so a step to another shot mounts a fresh
 * editor, and the effect gets to look at that shot too.
 */
import { ArrowRight, ChevronLeft, ChevronRight, Sparkles } from "lucide-react";
import { useEffect, useState } from "react";
import { useConversationStore } from "../../agent/state/conversation-store.ts";
import { useAgentSessionsStore } from "../../agent/state/sessions-store.ts";
import { PromptBox } from "../../canvas/prompt/prompt-box.tsx";
import { useLibraryAssetCandidates } from "../../generation/library/use-library-references.ts";
import { isEntityReady } from "../../lib/script/entities.ts";
import { buildShotVideoPrompt, buildStoryboardPrompt } from "../../lib/script/prompts.ts";
import type { ComposerReference } from "../../project/graph/references.ts";
import { withScript } from "../../project/model/script-node.ts";
import type { ScriptShot } from "../../types/script.ts";
import { Button } from "../../ui/controls/button.tsx";
import { cn } from "../../ui/controls/cn.ts";
import { FIELD } from "../../ui/controls/focus.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { Tag } from "../../ui/controls/tag.tsx";
import { Textarea } from "../../ui/controls/textarea.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { HAS_AGENT_BRIDGE } from "../../ui/shared/bridge.ts";
import { ENTITY_GROUPS } from "../entities/entity-groups.ts";
import { shotMetaLine } from "../player/shot-times.ts";
import { openQuestions } from "../shell/use-agent-questions.ts";
import { AudioChip } from "../sounds/audio-chip.tsx";
import { useStudio } from "../studio-context.ts";
import { composeWithDirector } from "./director.ts";

/**
 * One array for all renders: a literal in the JSX would hand PromptBox a new reference each time.
 */
const NO_REFERENCES: readonly ComposerReference[] = [];

/** Who and what is in the shot, and what is heard: all of it goes along with the prompt. */
function ShotReferences({ shot }: { shot: ScriptShot }) {
  const { t } = useTranslation();
  const { entities } = useStudio();
  // Keeps the order of entityRefs and drops an id that no entity has: with refs a, x and only a
  // known, one chip is shown. The note after the chips goes by entityRefs itself, not by this
  // list.
  const known = shot.entityRefs.flatMap((id) => entities.find((entity) => entity.id === id) ?? []);
  // Both entries are listed even without audio. The row below is left out when neither has a
  // sound, and a single missing one is skipped inside it.
  const sounds = [
    { sound: shot.sfxAudio, label: t("canvas.scriptStudio.chipLabelSfx") },
    { sound: shot.dialogueAudio, label: t("canvas.scriptStudio.chipLabelDialogue") },
  ];
  return (
    <>
      <div className="flex flex-wrap items-center gap-1.5 text-xs">
        {known.map((entity) => {
          // Renamed with a capital, since JSX takes a lowercase tag for an HTML element and not
          // for a component.
          const { icon: Icon, chip } = ENTITY_GROUPS[entity.group];
          return (
            <span
              key={entity.id}
              className={cn("inline-flex h-6 items-center gap-1 rounded-md px-1.5 font-medium", chip)}
            >
              <Icon className="size-3.5" aria-hidden />
              {entity.name}
              {!isEntityReady(entity) && " ⚠"}
            </span>
          );
        })}
        <span className="text-muted-foreground">
          {shot.entityRefs.length === 0 ? t("canvas.scriptCompose.noRefs") : `— ${t("canvas.scriptCompose.refsNote")}`}
        </span>
      </div>
      {sounds.some(({ sound }) => sound) && (
        <div className="flex flex-wrap items-center gap-x-3 gap-y-1.5 text-muted-foreground text-xs">
          {sounds.map(
            ({ sound, label }) =>
              sound && (
                <span key={label} className="flex min-w-0 items-center gap-1.5">
                  {label}
                  <AudioChip audio={sound} />
                </span>
              ),
          )}
        </div>
      )}
    </>
  );
}

interface PromptEditorProps {
  shot: ScriptShot;
  /**
   * Called with -1 or 1. The buttons are disabled at the first and the last shot, so no step past
   * the ends is asked for from here.
   */
  onStep(by: number): void;
}

/** The words that a shot's film is made from. The user confirms them before it can be made. */
function PromptEditor({ shot, onStep }: PromptEditorProps) {
  const { t } = useTranslation();
  const { host, nodeId, script, entities, updateShot, undo } = useStudio();
  const candidates = useLibraryAssetCandidates();
  // composed is the confirmation and is kept apart from the text. Typing sends only finalPrompt,
  // while recomposing also sends composed: false, so a newly built prompt has to be confirmed
  // again.
  const { shotId, no, composed, finalPrompt } = shot;
  const { globalStyle, template, output } = script;
  // A script without a template counts as one that doesn't begin with storyboards. The flag shapes
  // the built prompt as well as showing the storyboard field.
  const storyboardFirst = template?.storyboardFirst ?? false;
  // The position checks compare no with this, so they rely on shots being numbered from 1 without
  // gaps: of 5 shots, number 5 has no way forward.
  const count = output.shots.length;
  // A function, so that the prompt is built only when the effect or the recompose button needs it,
  // from the shot, entities and style of the current render.
  const composedAnew = () => buildShotVideoPrompt(shot, entities, globalStyle, { storyboardFirst });

  // True for undefined but not for an empty string. Deleting the last letter turns "a" into "",
  // which leaves this false, so the effect below doesn't run and refill the field. If the prompt
  // goes back to undefined, this changes and a new one is built.
  const isMissing = finalPrompt === undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a prompt that the user cleared stays empty under the caret
  useEffect(() => {
    // A confirmed shot is left alone whatever its text. Empty text counts as missing here, so a
    // prompt that was cleared is built again once the editor is mounted anew for its shot.
    if (composed || finalPrompt) return;
    const first = composedAnew();
    // Nobody typed it, so there is nothing to undo.
    host.setNodes((nodes) =>
      withScript(nodes, nodeId, (now) => {
        // The text is tested again on the script that the update receives, which may be newer than
        // this render; a prompt that arrived in between is kept. The other shots stay the same
        // objects.
        const shots = now.output.shots.map((one) =>
          one.shotId === shotId && !one.finalPrompt ? { ...one, finalPrompt: first } : one,
        );
        return { ...now, output: { ...now.output, shots } };
      }),
    );
  }, [isMissing]);

  // The storyboard field shows a built prompt until the shot has its own, and nothing is stored
  // before the first edit; with ?? a cleared field stays empty. Confirming needs more than blanks,
  // but a confirmation can be taken back whatever the text. In the click handler, detail counts
  // the clicks: 1 passes, 2 is dropped, and 0, which a key press gives, passes too. The labelled
  // button for the next shot takes the arrow's place only when this shot is confirmed and isn't
  // the last.
  return (
    <>
      <div className="flex items-center gap-2">
        <span className="font-semibold tabular-nums">{no}</span>
        <span className="min-w-0 flex-1 truncate text-muted-foreground text-xs">{shotMetaLine(shot)}</span>
        <Tag tone={composed ? "success" : "neutral"}>
          {t(composed ? "canvas.scriptCompose.composedState" : "canvas.scriptCompose.draftState")}
        </Tag>
      </div>
      <ShotReferences shot={shot} />
      {storyboardFirst && (
        <details className="group rounded-lg border border-border px-3 py-2 text-xs">
          <summary className="cursor-default text-muted-foreground hover:text-foreground">
            {t("canvas.scriptCompose.sbPromptTitle")}
          </summary>
          <Textarea
            aria-label={t("canvas.scriptCompose.sbPromptTitle")}
            rows={5}
            className="field-sizing-fixed mt-2"
            value={shot.storyboardPrompt ?? buildStoryboardPrompt(shot, entities, globalStyle)}
            onChange={({ target }) => updateShot(shotId, { storyboardPrompt: target.value }, "storyboardPrompt")}
          />
        </details>
      )}
      <PromptBox
        value={finalPrompt ?? ""}
        onChange={(text) => updateShot(shotId, { finalPrompt: text }, "finalPrompt")}
        undoBeyond={undo}
        references={NO_REFERENCES}
        assetCandidates={candidates}
        placeholder={t("canvas.scriptCompose.cardTitle")}
        className={cn("max-h-[50vh] min-h-[max(14rem,34vh)] rounded-lg px-3 py-2 leading-relaxed", FIELD)}
      />
      <div className="flex flex-wrap items-center gap-2">
        <Button
          variant={composed ? "outline" : "default"}
          disabled={!composed && !finalPrompt?.trim()}
          // The second press of a double click would take it back.
          onClick={({ detail }) => detail < 2 && updateShot(shotId, { composed: !composed })}
        >
          {t(composed ? "canvas.scriptCompose.unconfirm" : "canvas.scriptCompose.confirm")}
        </Button>
        <Button variant="ghost" onClick={() => updateShot(shotId, { finalPrompt: composedAnew(), composed: false })}>
          {t("canvas.scriptCompose.recompose")}
        </Button>
        <div className="ml-auto flex items-center gap-1">
          <IconButton
            icon={ChevronLeft}
            label={t("canvas.scriptCompose.prevShot")}
            disabled={no === 1}
            onClick={() => onStep(-1)}
          />
          <span className="text-muted-foreground text-xs tabular-nums">
            {no}/{count}
          </span>
          {composed && no < count ? (
            <Button size="sm" className="ml-1" onClick={() => onStep(1)}>
              {t("canvas.scriptCompose.nextShotLabel")}
              <ArrowRight aria-hidden />
            </Button>
          ) : (
            <IconButton
              icon={ChevronRight}
              label={t("canvas.scriptCompose.nextShot")}
              disabled={no === count}
              onClick={() => onStep(1)}
            />
          )}
        </div>
      </div>
    </>
  );
}

export function PromptCard({ shot, onStep }: PromptEditorProps) {
  const { t } = useTranslation();
  const { host, nodeId } = useStudio();
  // It takes one prompt at a time.
  const isAgentBusy = useConversationStore(({ phase }) => phase !== "idle");
  // Turns the hint under the title into a warning while the agent has a question open.
  const isWaiting = useAgentSessionsStore(openQuestions) !== "";
  const [isAsking, setAsking] = useState(false);
  // Either one keeps the button loading: the phase also covers a conversation that was started
  // elsewhere, and isAsking covers the press itself, even while the phase is still idle.
  const isBusy = isAgentBusy || isAsking;
  const compose = async () => {
    setAsking(true);
    await composeWithDirector(host, nodeId);
    setAsking(false);
  };
  // The title sits on the span around the button, so the reason for a disabled button can be shown
  // without that button having to receive pointer events.
  return (
    <section className="grid grid-cols-1 content-start gap-3 rounded-2xl border border-border bg-card p-4">
      <div className="grid gap-0.5">
        <div className="flex items-center justify-between gap-3">
          <h2 className="font-semibold">{t("canvas.scriptCompose.cardTitle")}</h2>
          <span title={t(HAS_AGENT_BRIDGE ? "canvas.scriptCompose.aiComposeAllHint" : "aiSources.desktopOnly")}>
            <Button
              variant="outline"
              size="sm"
              loading={isBusy}
              disabled={!HAS_AGENT_BRIDGE}
              onClick={() => void compose()}
            >
              {!isBusy && <Sparkles aria-hidden />}
              {t("canvas.scriptCompose.aiComposeAll")}
            </Button>
          </span>
        </div>
        <p className={cn("text-xs", isWaiting ? "text-warning" : "text-muted-foreground")}>
          {t(isWaiting ? "canvas.scriptCompose.aiComposeAsks" : "canvas.scriptCompose.cardTitleHint")}
        </p>
      </div>
      <PromptEditor key={shot.shotId} shot={shot} onStep={onStep} />
    </section>
  );
}
