import { watch } from "node:fs";
import { isAbsolute, join, relative, sep } from "node:path";
import { isTemporary, withinRoot } from "./files.ts";

/** Programs write large files piece by piece: each piece would look like a new version. */
const REST = 100;

/** Tells the path, from the root, of every file below the folder that something happened to, once it is at rest. */
export function watchFolder(root: string, folder: string, onChange: (relativePath: string) => void): () => void {
  const stirred = new Map<string, NodeJS.Timeout>();
  const watcher = watch(folder, { recursive: true, persistent: false }, (_, name) => {
    if (!name || isTemporary(name)) return;
    const path = isAbsolute(name) ? name : join(folder, name);
    if (!withinRoot(root, path)) return;
    const rest = () => {
      stirred.delete(path);
      onChange(relative(root, path).split(sep).join("/"));
    };
    clearTimeout(stirred.get(path));
    stirred.set(path, setTimeout(rest, REST).unref());
  });
  // A folder that can't be watched any more costs notices, not the program.
  watcher.on("error", () => {});
  return () => {
    watcher.close();
    for (const timer of stirred.values()) clearTimeout(timer);
  };
}
