import { create } from "zustand";
import { translate } from "../../ui/i18n/runtime.ts";
import { findProjectById } from "./project-records.ts";
import { type CanvasPlace, type HomeCanvasTarget, useProjectStore } from "./project-store.ts";

/** What was typed on another page, on its way to the agent of its canvas. */
export interface PendingPrompt extends CanvasPlace {
  prompt: string;
}

export const usePendingPrompt = create<{ pending: PendingPrompt | null }>()(() => ({ pending: null }));

export const consumePendingPrompt = (): void => usePendingPrompt.setState({ pending: null });

/** A target canvas takes the title; without one, a canvas is made in the target's project or the home project. */
function placeFor(title: string, target: HomeCanvasTarget | null | undefined): CanvasPlace {
  const { projects, renameCanvas, createCanvas, addHomeCanvas } = useProjectStore.getState();
  const project = target && findProjectById(projects, target.projectId);
  if (!project) return addHomeCanvas(title);
  const canvas = project.canvases.find(({ id }) => id === target.canvasId);
  if (canvas) renameCanvas(project.id, canvas.id, title);
  return { projectId: project.id, canvasId: canvas?.id ?? createCanvas(project.id, title) };
}

/** Sends a prompt to a canvas; the page that opens there hands it on. Nothing happens with a blank one. */
export function submitPendingPrompt(
  text: string,
  title = translate("canvas.project.untitled"),
  target?: HomeCanvasTarget | null,
): CanvasPlace | null {
  const prompt = text.trim();
  if (!prompt) return null;
  const place = placeFor(title.trim() || translate("canvas.canvas.untitled"), target);
  usePendingPrompt.setState({ pending: { prompt, ...place } });
  return place;
}
