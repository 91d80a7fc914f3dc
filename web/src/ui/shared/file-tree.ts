export interface FileTreeEntry {
  name: string;
  path: string;
  /** Only folders have them. */
  children?: FileTreeEntry[];
}

/** Turns a list of paths into folders and files, in the order in which they first appear. */
export function buildFileTree(paths: readonly string[]): FileTreeEntry[] {
  const root: FileTreeEntry[] = [];
  for (const path of paths) {
    const names = path.split("/").filter(Boolean);
    let level = root;
    for (const [index, name] of names.entries()) {
      let entry = level.find((known) => known.name === name);
      if (!entry) {
        entry = { name, path: names.slice(0, index + 1).join("/") };
        if (index < names.length - 1) entry.children = [];
        level.push(entry);
      }
      level = entry.children ?? level;
    }
  }
  return root;
}
