/*
 * Turns a question about shots into the dialog that asks it, and the answer into a call on the
 * canvas. A film question opens the video settings and leads to generateShotFilm, a frames
 * question opens the image settings and leads to generateShotFrames, and a pick question opens the
 * picture picker and leads to pickShotFrame. The parent owns the question and keeps passing the
 * current pending list, which the dialog compares with the one it was opened with.
 */
import { useState } from "react";
import { filmSettings } from "../../canvas/script/film-node.ts";
import { generateShotFilm } from "../../canvas/script/shot-films.ts";
import { generateShotFrames, pickShotFrame } from "../../canvas/script/shot-frames.ts";
import { useNodeRecords } from "../../canvas/script/use-canvas-nodes.ts";
import { imageGenMetadataPatch, videoGenMetadataPatch } from "../../lib/script/generation-templates.ts";
import { shotFilms } from "../../lib/script/shot-nodes.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { ImageSettingsDialog } from "../dialogs/image-settings-dialog.tsx";
import { PicturePicker } from "../dialogs/picture-picker.tsx";
import { VideoSettingsDialog } from "../dialogs/video-settings-dialog.tsx";
import { useStudio } from "../studio-context.ts";

/** What the user is asked before something is made for shots. */
export type ComposeQuestion =
  | { kind: "film"; shotId: string; isAgain: boolean }
  /** Without a shot, those of all that have none. */
  | { kind: "frames"; shotId?: string }
  | { kind: "pick"; shotId: string; source: "canvas" | "library" };

/**
 * A component of its own, so that its hooks run for film questions without standing inside a
 * branch of the switch.
 */
function FilmDialog({ shotId, isAgain, onClose }: { shotId: string; isAgain: boolean; onClose(): void }) {
  const { t } = useTranslation();
  const { host, nodeId, script } = useStudio();
  const { output, template } = script;
  const versions = output.shotVideoVersions?.[shotId] ?? [];
  // The nodes of the versions and the node the shot was expanded to are both looked up; shotFilms
  // gets their records, and its first film counts as the current one.
  const ids = [...versions.map((version) => version.nodeId), output.expandedShotNodes?.[shotId] ?? ""];
  const [current] = shotFilms(output, shotId, useNodeRecords(ids));
  const no = output.shots.find((shot) => shot.shotId === shotId)?.no ?? 1;
  const action = t(isAgain ? "canvas.scriptCompose.regenerateVideo" : "canvas.scriptCompose.generateVideo");
  // Parts that don't apply are filtered out below: a first film has no third part, while making
  // one again from version 2 ends the title in V2.
  const parts = [action, t("canvas.scriptCompose.videoSettingsTitle"), isAgain && current && `V${current.no}`];
  return (
    <VideoSettingsDialog
      // Another version that becomes the current one has settings of its own.
      key={current?.node.id}
      title={parts.filter(Boolean).join(" · ")}
      hint={t("canvas.scriptCompose.videoSettingsHint", { no })}
      confirmText={t(isAgain ? "canvas.scriptCompose.confirmRegenerate" : "canvas.scriptCompose.confirmGenerate")}
      settings={current ? filmSettings(current.node) : { ...videoGenMetadataPatch(template?.videoGen) }}
      onConfirm={(settings) => void generateShotFilm(host, nodeId, shotId, { settings })}
      onClose={onClose}
    />
  );
}

interface ComposeDialogProps {
  question: ComposeQuestion;
  /** The shots that have no storyboard image now. */
  pending: readonly string[];
  onClose(): void;
}

export function ComposeDialog({ question, pending, onClose }: ComposeDialogProps) {
  const { t } = useTranslation();
  const { host, nodeId, script } = useStudio();
  // State keeps the list of the first render, so this is what was missing at opening, however
  // pending changes later.
  const [missing] = useState(pending);
  switch (question.kind) {
    case "film":
      return <FilmDialog {...question} onClose={onClose} />;
    case "frames": {
      const { shotId } = question;
      // While the dialog was open the agent may have had the image made that the user missed.
      const hasCome = shotId !== undefined && missing.includes(shotId) && !pending.includes(shotId);
      // A batch follows the live list: with three shots pending at opening and one made since, the
      // hint counts two and two are sent.
      const shotIds = shotId ? [shotId] : pending;
      return (
        <ImageSettingsDialog
          title={t("canvas.scriptCompose.sbSettingsTitle")}
          hint={t("canvas.scriptCompose.sbSettingsHint", { count: shotIds.length })}
          settings={{ count: 1, ...imageGenMetadataPatch(script.template?.imageGen) }}
          onConfirm={(settings) => {
            // Skipping keeps the image that has just come from being followed by a second one. A
            // shot that had its image at opening isn't in missing, so asking again does make
            // another.
            if (!hasCome) void generateShotFrames(host, nodeId, shotIds, { settings, isBatch: !shotId });
          }}
          onClose={onClose}
        />
      );
    }
    case "pick": {
      const { shotId, source } = question;
      return (
        <PicturePicker
          kind={source}
          onChoose={(picture) => pickShotFrame(host, nodeId, shotId, picture)}
          onClose={onClose}
        />
      );
    }
  }
}
