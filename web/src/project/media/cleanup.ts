import type { Project } from "../../types/canvas.ts";
import { useProjectStore } from "../store/project-store.ts";
import { cleanupUnusedImages, markImagesPlaced } from "./image-store.ts";
import { cleanupUnusedMedia, markMediaPlaced } from "./media-store.ts";
import { readStorageReferences } from "./storage-references.ts";

/** Everything that keeps a medium, or undefined as long as some of it may not be known. */
function readHolders(): unknown {
  const { hydrationStatus, projects } = useProjectStore.getState();
  const held = readStorageReferences();
  return hydrationStatus === "success" && held ? { projects, held } : undefined;
}

/**
 * Deletes stored media that nothing holds any more. As long as a store isn't loaded, or its text could not be read,
 * nothing is deleted: its media would all look unused.
 */
export async function cleanupUnusedStorage(extra?: unknown): Promise<void> {
  const getRoot = () => {
    const holders = readHolders();
    if (!holders) throw new Error("storage_references_incomplete");
    return { holders, extra };
  };
  if (!readHolders()) return;
  await cleanupUnusedImages(null, getRoot);
  await cleanupUnusedMedia(null, getRoot);
}

/** Clean-up spares what was stored a moment ago, for it may not be placed yet. What had its place need not wait. */
export function markPlaced(value: unknown): void {
  markImagesPlaced(value);
  markMediaPlaced(value);
}

const canvasesOf = (projects: readonly Project[]) => projects.flatMap(({ canvases }) => canvases);

useProjectStore.subscribe(({ projects }, before) => {
  if (projects === before.projects) return;
  const [canvases, earlier] = [canvasesOf(projects), canvasesOf(before.projects)];
  if (canvases.length >= earlier.length) return;
  const kept = new Set(canvases.map(({ id }) => id));
  markPlaced(earlier.filter(({ id }) => !kept.has(id)));
});
