import { watch } from "node:fs";
import { isAbsolute, join, relative, sep } from "node:path";
import { isTemporary, withinRoot } from "./files.ts";

/** Tells the path, from the root, of everything that something happened to below the folder. */
export function watchFolder(root: string, folder: string, onEvent: (relativePath: string) => void): () => void {
  const watcher = watch(folder, { recursive: true, persistent: false }, (_, name) => {
    if (!name || isTemporary(name)) return;
    const path = isAbsolute(name) ? name : join(folder, name);
    const inside = relative(root, path);
    if (inside && withinRoot(root, path)) onEvent(inside.split(sep).join("/"));
  });
  // A folder that can't be watched any more costs notices, not the program.
  watcher.on("error", () => {});
  return () => watcher.close();
}
