import { readdir } from "node:fs/promises";
import { basename, join } from "node:path";

/**
 * The whole paths of all files below a folder. Links lead to what belongs to others, or back upwards: neither a linked
 * file nor anything in a linked folder is among them. Node's own recursive reading follows such folders in some versions.
 */
export async function* filesBelow(folder: string): AsyncGenerator<string> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.isFile()) yield path;
    if (entry.isDirectory()) yield* filesBelow(path);
  }
}

/** macOS and Windows leave these in whatever folder somebody looks at. */
export const isLeftByLooking = (name: string): boolean => name === ".DS_Store" || name.toLowerCase() === "desktop.ini";

/** False for a folder that holds others at most. What can't be read may hold some. */
export async function holdsFiles(folder: string): Promise<boolean> {
  try {
    for await (const path of filesBelow(folder)) if (!isLeftByLooking(basename(path))) return true;
    return false;
  } catch {
    return true;
  }
}
