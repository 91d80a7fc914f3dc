import { findProjectById } from "../../project/store/project-records.ts";
import { type CanvasPlace, type HomeCanvasTarget, useProjectStore } from "../../project/store/project-store.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { truncateTitle } from "../../ui/shared/format.ts";
import { type PromptAttachment, useAgentPanelStore } from "./panel-store.ts";

/** A target canvas takes the title; without one, a canvas is made in the target's project or the home project. */
function placeFor(title: string, target: HomeCanvasTarget | null | undefined): CanvasPlace {
  const { projects, renameCanvas, createCanvas, addHomeCanvas } = useProjectStore.getState();
  const project = target && findProjectById(projects, target.projectId);
  if (!project) return addHomeCanvas(title);
  const canvas = project.canvases.find(({ id }) => id === target.canvasId);
  if (canvas) renameCanvas(project.id, canvas.id, title);
  return { projectId: project.id, canvasId: canvas?.id ?? createCanvas(project.id, title) };
}

/**
 * Gives a prompt that was written on another page a canvas of its own, whose agent gets it as soon as the page has
 * gone there. Nothing happens with an empty one.
 */
export function startPrompt(
  text: string,
  { attachments = [], target }: { attachments?: readonly PromptAttachment[]; target?: HomeCanvasTarget | null } = {},
): CanvasPlace | null {
  const prompt = text.trim();
  if (!prompt && attachments.length === 0) return null;
  const place = placeFor(truncateTitle(prompt, attachments[0]?.name) || translate("canvas.canvas.untitled"), target);
  useAgentPanelStore.getState().submitPrompt(place.canvasId, prompt, attachments);
  return place;
}
