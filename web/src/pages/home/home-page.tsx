/*
 * Gathers a prompt, its files and a project on the home page and sends them off. Text, attachments
 * and target live in the draft store, so that the composer, the drop area and the project picker
 * work on one draft, which useStart then turns into a canvas. Files take one path whether the
 * composer hands them over or they are dropped beside it: they are filtered, read on trial and
 * only then appended. Notices about a missing model or spoilt projects stand above the composer
 * and don't depend on the draft.
 */
import { Frame } from "lucide-react";
import { type DragEvent, useEffect, useRef } from "react";
import { useLocation } from "react-router";
import { AgentComposer, type AgentComposerHandle } from "../../agent/composer/agent-composer.tsx";
import { missingModelTab, useAgentModel } from "../../agent/model-source/agent-model.ts";
import { useSkillCommands } from "../../agent/skills/use-skill-commands.ts";
import { toPromptAttachment } from "../../agent/state/prompt-attachment.ts";
import { useSettingsTrip } from "../../generation/config/settings-trip.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { Button } from "../../ui/controls/button.tsx";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { notify } from "../../ui/controls/notify.tsx";
import { translate, useTranslation } from "../../ui/i18n/runtime.ts";
import { HAS_AGENT_BRIDGE } from "../../ui/shared/bridge.ts";
import { useHomeDraftStore } from "./draft-store.ts";
import { Inspirations } from "./inspirations.tsx";
import { ProjectPicker } from "./project-picker.tsx";
import { useStart } from "./use-start.ts";

/**
 * The draft's number is taken before the first wait and handed back at the end, so that files stay
 * with the draft they were added to; after a reset the store ignores them. One unreadable file
 * rejects the whole batch, as nothing is appended until all have been read.
 */
async function addFiles(files: readonly File[]): Promise<void> {
  const { draftId, appendAttachments } = useHomeDraftStore.getState();
  const usable = files.map(toPromptAttachment).filter((one) => one !== undefined);
  // Files of an unsupported kind are left out with one warning and the others go on. With a.txt
  // and c.psd, 1 of 2 is usable, so that the warning shows and a.txt is still added.
  if (usable.length < files.length) notify("warning", translate("videoWorkbench.unsupportedFiles"));
  try {
    // A folder that was dropped looks like a file, and one that has gone since it was copied does too.
    await Promise.all(usable.map(({ file }) => file.slice(0, 1).arrayBuffer()));
    appendAttachments(draftId, usable);
  } catch {
    // After a reset nobody waits for these files any more, so that their failure is passed over as
    // well.
    if (useHomeDraftStore.getState().draftId === draftId) notify("error", translate("composer.errors.fileRead"));
  }
}

/**
 * During a drag the browser tells the kinds of what is dragged but not yet the files, so that the
 * types are asked. Dragged text is left to the browser.
 */
const bringsFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes("Files");

/** Where work starts: what to make, with which files, in which project. */
export function HomePage() {
  const { t } = useTranslation();
  const { prompt, attachments, target, setPrompt, setTarget, removeAttachment } = useHomeDraftStore();
  const commands = useSkillCommands();
  const { isStarting, send, startCanvas } = useStart();
  const composer = useRef<AgentComposerHandle>(null);
  const focusText = () => composer.current?.focus();
  const { key } = useLocation();
  // At first, whenever the user comes here again, and when a start has failed.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key is that of the visit.
  useEffect(() => {
    // The composer is disabled during a start. When isStarting turns false the effect runs anew
    // and gives the focus back.
    if (!isStarting) composer.current?.focus();
  }, [isStarting, key]);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: files can also be chosen and pasted.
    <div
      className="flex min-h-full flex-col justify-center px-6 py-10"
      onDragOver={(event) => bringsFiles(event) && event.preventDefault()}
      onDrop={(event) => {
        // The composer takes its own.
        if (event.defaultPrevented || !bringsFiles(event)) return;
        // Without this the browser would open the dropped file in place of the page. The files are
        // copied out here, within the event, as the transfer is emptied once it has been handled.
        event.preventDefault();
        void addFiles([...event.dataTransfer.files]);
      }}
    >
      <div className="mx-auto flex w-full max-w-2xl flex-col gap-6">
        <header className="text-center">
          <h1 className="text-balance font-semibold text-3xl tracking-tight">{t("composer.title")}</h1>
          <p className="mt-2 text-balance text-muted-foreground">{t("composer.subtitle")}</p>
        </header>
        <div className="flex flex-col gap-2.5">
          <Obstacles onReturn={focusText} />
          <AgentComposer
            ref={composer}
            roomy
            prompt={prompt}
            onPromptChange={setPrompt}
            attachments={attachments}
            onAddFiles={(files) => void addFiles(files)}
            onRemoveAttachment={removeAttachment}
            onSubmit={send}
            disabled={isStarting}
            blocked={HAS_AGENT_BRIDGE ? undefined : t("aiSources.desktopOnly")}
            placeholder={t("composer.placeholder")}
            commands={commands}
            menuPlacement="bottomLeft"
          >
            <ProjectPicker value={target} onChange={setTarget} onDone={focusText} />
          </AgentComposer>
          <Button
            variant="ghost"
            disabled={isStarting}
            onClick={startCanvas}
            className="self-center text-muted-foreground"
          >
            <Frame aria-hidden />
            {t("composer.startCanvas")}
          </Button>
        </div>
        <Inspirations
          onChoose={(example) => {
            // Goes through the composer's handle rather than setPrompt; undo can then bring back
            // what was written before.
            composer.current?.replace(example);
            focusText();
          }}
        />
      </div>
    </div>
  );
}

/** What has to be put right before anything can be made. */
function Obstacles({ onReturn }: { onReturn: () => void }) {
  const { t } = useTranslation();
  const { missing } = useAgentModel();
  // The selector gives a boolean, so that a change to the projects alone doesn't draw this part
  // anew. While they are still being read neither status holds, and no notice shows.
  const isSpoilt = useProjectStore(
    ({ hydrationStatus }) => hydrationStatus === "degraded" || hydrationStatus === "error",
  );
  const openSettings = useSettingsTrip(onReturn);
  return (
    <>
      {HAS_AGENT_BRIDGE && missing && (
        <InlineNotice kind="warning">
          {missing === "agent.pi.notConfigured" ? t("composer.configBlocked") : t(missing)}{" "}
          <Button
            variant="link"
            className="h-auto p-0 text-[13px] underline"
            onClick={() => openSettings(false, missingModelTab(missing))}
          >
            {t("composer.openSettings")}
          </Button>
        </InlineNotice>
      )}
      {isSpoilt && <InlineNotice kind="error">{t("composer.errors.notReady")}</InlineNotice>}
    </>
  );
}
