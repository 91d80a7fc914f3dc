/*
 * Has the asset store watch a new temporary folder before the clock starts, awaits each write
 * before the next, and closes the store before the folder is removed.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createProjectAssetStore } from "../../host/assets/project-store.ts";

/** Stores 1,000 files of 1 MB in one watched project, one after another, and prints the time. */
const FILES = 1000;

const workspacePath = await mkdtemp(join(tmpdir(), "lumavane-bench-"));
const store = createProjectAssetStore();
await store.watch("p", workspacePath, () => {});
const bytes = new Uint8Array(2 ** 20);
const start = performance.now();
for (let index = 0; index < FILES; index += 1) {
  // Makes the content of each file different while reusing one buffer: index 258 gives the first
  // two bytes 2 and 1.
  bytes.set([index, index >> 8]);
  const name = `${index}.png`;
  const source = { type: "generated" } as const;
  await store.writeBytes({ projectId: "p", workspacePath, name, mimeType: "image/png", bytes, source });
}
console.log(`${FILES} files of 1 MB: ${((performance.now() - start) / 1000).toFixed(1)} s`);
await store.close();
await rm(workspacePath, { recursive: true });
