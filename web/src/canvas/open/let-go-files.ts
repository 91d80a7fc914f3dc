import { dropProjectFileUrl, unfollowedProjectFiles } from "../../project/media/project-files.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { Board } from "./board.ts";

const PAUSE_MS = 5_000;

const filesOf = ({ metadata }: CanvasNode): string[] =>
  [metadata, ...(metadata.images ?? [])].flatMap(({ assetRef }) =>
    assetRef?.backend === "project-file" ? assetRef.assetId : [],
  );

/**
 * Frees the memory of files that no node holds any more; an undo reads them again. They are looked at twice: a file
 * that was just stored may still be on its way to its node.
 */
export function letGoFiles(
  { onContent, getState }: Pick<Board, "onContent" | "getState">,
  projectId: string,
): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let unused = new Set<string>();
  const look = () => {
    const held = new Set(getState().nodes.flatMap(filesOf));
    const found = unfollowedProjectFiles(projectId).filter((id) => !held.has(id));
    for (const assetId of found) if (unused.has(assetId)) dropProjectFileUrl({ projectId, assetId });
    unused = new Set(found.filter((id) => !unused.has(id)));
    timer = unused.size > 0 ? setTimeout(look, PAUSE_MS) : undefined;
  };
  const stop = onContent(() => {
    timer ??= setTimeout(look, PAUSE_MS);
  });
  return () => {
    stop();
    clearTimeout(timer);
  };
}
