/*
 * Runs the store against the page's own database and compares what is stored with the text that
 * formatEnvelope builds in one go. It waits for hydration first, then for a delayed write, and at
 * last forces one with flush.
 */
import { expect, test, vi } from "vitest";
import { appState } from "../../lib/storage/page-database.ts";
import type { Project } from "../../types/canvas.ts";
import { createCanvasNode } from "../model/node-factory.ts";
import { formatEnvelope } from "./project-keeper.ts";
import { useProjectStore } from "./project-store.ts";
import { CANVAS_STORE_KEY } from "./storage-keys.ts";

const store = () => useProjectStore.getState();
const stored = async () => (await appState.get(CANVAS_STORE_KEY)) ?? "";

test("the page's store reads its database, and writes the text that one piece would give", async () => {
  await vi.waitUntil(() => store().hydrated, { timeout: 10_000 });
  expect(store().hydrationStatus).toBe("success");
  const { projectId, canvasId } = store().createProject("电影 “A”");
  store().createProject("B");
  await vi.waitUntil(async () => (await stored()).includes("电影"), { timeout: 10_000 });
  store().updateCanvas(projectId, canvasId, { nodes: [createCanvasNode("text", { x: 0, y: 0 })] });
  // New projects stand in front, so this removes "B" and leaves the one whose canvas has just got
  // a node.
  store().deleteProjects([store().projects[0]?.id ?? ""]);
  await store().flush();
  const text = await stored();
  const { persistenceRevision, state } = JSON.parse(text) as {
    persistenceRevision: number;
    state: { projects: Project[] };
  };
  // The revision comes from the stored text itself, because the number of writes before it depends
  // on timing.
  expect(text).toBe(formatEnvelope(store().projects, persistenceRevision));
  expect(state.projects[0]?.canvases[0]?.nodes.length).toBe(1);
});
