import { useRef, useState } from "react";
import { useNavigate } from "react-router";
import { useAgentPanelStore } from "../../agent/state/panel-store.ts";
import { startPrompt } from "../../agent/state/start-prompt.ts";
import { findProjectById } from "../../project/store/project-records.ts";
import { type CanvasPlace, useProjectStore } from "../../project/store/project-store.ts";
import { projectsRead } from "../../project/store/projects-read.ts";
import { notify } from "../../ui/controls/notify.tsx";
import { type MessageKey, translate } from "../../ui/i18n/runtime.ts";
import { useHomeDraftStore } from "./draft-store.ts";

const { getState: draft } = useHomeDraftStore;

/** Why nothing can be started now. */
function obstacle(): MessageKey | undefined {
  const { hydrated, hydrationStatus, projects } = useProjectStore.getState();
  if (!hydrated || hydrationStatus !== "success") return "composer.errors.notReady";
  const { target } = draft();
  return target && !findProjectById(projects, target.projectId) ? "composer.errors.projectMissing" : undefined;
}

/** What the home page leads to: a canvas with the agent at work on the prompt, or an empty one. */
export function useStart() {
  const navigate = useNavigate();
  const [isStarting, setIsStarting] = useState(false);
  const isLocked = useRef(false);
  const open = async ({ projectId, canvasId }: CanvasPlace) => navigate(`/canvas/${projectId}/${canvasId}`);

  /** One at a time, from the press to the new page: a second press would make a second canvas. */
  async function start(work: () => Promise<void>, failed: MessageKey): Promise<void> {
    if (isLocked.current) return;
    isLocked.current = true;
    setIsStarting(true);
    // Whoever is quick sends before that.
    await projectsRead();
    let complaint = obstacle();
    try {
      if (!complaint) return await work();
    } catch (failure) {
      console.error("[home]", failure);
      complaint = failed;
    }
    notify("error", translate(complaint));
    isLocked.current = false;
    setIsStarting(false);
  }

  async function sendPrompt(): Promise<void> {
    const { draftId, prompt, attachments, target } = draft();
    const before = useAgentPanelStore.getState().handed;
    const place = startPrompt(prompt, { attachments, target });
    if (!place) throw new Error("empty_prompt");
    const handed = useAgentPanelStore.getState().handed;
    try {
      await open(place);
    } catch (failure) {
      // What another page has handed over since then stays.
      useAgentPanelStore.setState((now) => (now.handed === handed ? { handed: before } : now));
      throw failure;
    }
    if (draft().draftId === draftId) draft().resetDraft();
  }

  async function openEmpty(): Promise<void> {
    const made = useProjectStore.getState().createHomeCanvas(draft().target);
    if (!made.ok) throw new Error(made.reason);
    await open(made);
  }

  return {
    isStarting,
    send: () => void start(sendPrompt, "composer.errors.submit"),
    startCanvas: () => void start(openEmpty, "composer.errors.create"),
  };
}
