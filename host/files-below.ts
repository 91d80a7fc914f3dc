import { readdir } from "node:fs/promises";
import { join } from "node:path";

/**
 * The whole paths of all files below a folder. Links lead to what belongs to others, or back upwards: neither a linked
 * file nor anything in a linked folder is among them. Node's own recursive reading follows such folders in some versions.
 */
export async function filesBelow(folder: string): Promise<string[]> {
  const found = [];
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.isFile()) found.push(path);
    if (entry.isDirectory()) found.push(...(await filesBelow(path)));
  }
  return found;
}
