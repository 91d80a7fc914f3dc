import { type RefObject, useEffect, useMemo } from "react";
import { canvasHost } from "../../canvas/open/canvas-host.ts";
import { useSettingsTrip } from "../../generation/config/settings-trip.ts";
import type { ComposerReference } from "../../project/graph/references.ts";
import { Button } from "../../ui/controls/button.tsx";
import { notify } from "../../ui/controls/notify.tsx";
import { translate, useTranslation } from "../../ui/i18n/runtime.ts";
import { AgentComposer, type AgentComposerHandle } from "../composer/agent-composer.tsx";
import type { ComposerMentions } from "../composer/composer-text.tsx";
import { namedReferences, offerReferences, referenceMarker } from "../composer/composer-value.ts";
import type { AgentController } from "../controller/contract.ts";
import { missingModelHint, missingModelTab, useAgentModel } from "../model-source/agent-model.ts";
import { useSkillCommands } from "../skills/use-skill-commands.ts";
import { useConversationStore } from "../state/conversation-store.ts";
import { useAgentPanelStore } from "../state/panel-store.ts";
import { toPromptAttachment } from "../state/prompt-attachment.ts";
import { usePromptDraft } from "./prompt-draft.ts";

/** What the prompt can name besides the nodes that it names already. */
function offerFor(canvasId: string, text: string, references: readonly ComposerReference[]): ComposerReference[] {
  const host = canvasHost(canvasId);
  return offerReferences(host.getNodes(), host.getSelection(), namedReferences(text, references));
}

export interface PanelComposerProps {
  canvasId: string;
  controller: AgentController;
  composer: RefObject<AgentComposerHandle | null>;
}

/** Where the user writes to the agent of a canvas; without a model the way to the settings. */
export function PanelComposer({ canvasId, controller, composer }: PanelComposerProps) {
  const { t } = useTranslation();
  const { missing } = useAgentModel();
  const { draft, change, clear } = usePromptDraft(canvasId);
  const isBusy = useConversationStore((state) => state.phase !== "idle");
  const approvalMode = useAgentPanelStore((state) => state.approvalMode);
  const commands = useSkillCommands();

  const goToSettings = useSettingsTrip(() => composer.current?.focus());
  // Whoever has written the first prompt on another page writes the next one here.
  useEffect(() => {
    if (useAgentPanelStore.getState().handed[canvasId]?.send) composer.current?.focus();
  }, [canvasId, composer]);
  // A prompt that was refused for want of a model can go now: the complaint must not stay.
  useEffect(() => {
    if (!missing) return;
    return () => {
      const { error } = useConversationStore.getState();
      if (error === translate(missing)) useConversationStore.setState({ error: "" });
    };
  }, [missing]);

  const { text, attachments, references } = draft;
  const mentions = useMemo(
    (): ComposerMentions => ({
      references,
      offer: () => offerFor(canvasId, text, references),
      onMention: (reference) =>
        change(({ references: known }) => ({
          references: [...known.filter(({ label }) => label !== reference.label), reference],
        })),
    }),
    [canvasId, text, references, change],
  );

  const hint = missing && (
    <p className="rounded-2xl border border-border bg-card px-3.5 py-3 text-[13px] text-muted-foreground leading-relaxed">
      {t(missingModelHint(missing))}{" "}
      <Button
        variant="link"
        className="h-auto px-0 text-[13px] underline"
        onClick={() => goToSettings(true, missingModelTab(missing))}
      >
        {t("agent.pi.openSettings")}
      </Button>
    </p>
  );
  // What was written before, here or on another page, stays in sight.
  if (hint && !text && attachments.length === 0) return <div className="px-3 pb-3">{hint}</div>;

  const addFiles = (files: File[]) => {
    const added = files.map(toPromptAttachment).filter((one) => one !== undefined);
    if (added.length < files.length) notify("warning", t("videoWorkbench.unsupportedFiles"));
    change(({ attachments: others }) => ({ attachments: [...others, ...added] }));
  };
  const send = async () => {
    // A label that was typed letter by letter means its node just as well.
    const named = text.includes("@")
      ? namedReferences(text, [...references, ...offerFor(canvasId, text, references)])
      : [];
    const prompt = {
      text,
      attachments,
      mentions: named.map((reference) => ({ marker: referenceMarker(reference), nodeId: reference.nodeId })),
    };
    clear();
    // Labels follow the canvas: they mean nothing for the next prompt. One that comes back still needs them.
    if (await controller.send(prompt)) change(() => ({ references: [] }));
  };
  return (
    <div className="px-3 pb-3">
      {hint && <div className="mb-2">{hint}</div>}
      <AgentComposer
        ref={composer}
        prompt={text}
        onPromptChange={(next) => change(() => ({ text: next }))}
        attachments={attachments}
        onAddFiles={addFiles}
        onRemoveAttachment={(id) =>
          change(({ attachments: all }) => ({ attachments: all.filter((one) => one.id !== id) }))
        }
        onSubmit={() => void send()}
        onStop={() => void controller.stop()}
        sending={isBusy}
        blocked={missing && t("agent.pi.notConfigured")}
        placeholder={t("agent.pi.placeholder")}
        mentions={mentions}
        commands={commands}
        approvalMode={approvalMode}
        onApprovalModeChange={(mode) => void controller.setApprovalMode(mode)}
        onFocus={controller.prepare}
      />
    </div>
  );
}
