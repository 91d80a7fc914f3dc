import { realpath } from "node:fs/promises";
import { basename, dirname, extname, join, relative, sep } from "node:path";
import { classifyProjectAsset, mimeTypeForName } from "#lib/assets/names.ts";
import type { ProjectAssetReadInput, ProjectAssetRecord } from "#lib/assets/records.ts";
import { composed } from "#lib/composed.ts";
import { SerialQueues } from "#lib/serial-queues.ts";
import type { ProjectFileAssetRef } from "../../web/src/types/media.ts";
import { listedFiles } from "./asset-folder.ts";
import { digestFile, isRegularFile, nowIso } from "./files.ts";
import { readProjectManifest, writeManifest } from "./manifest.ts";
import type { WorkspaceQueues } from "./workspace-queues.ts";

/** Without its type a drawing isn't shown, and services refuse a photo or a sound. */
const MORE_TYPES = new Map([
  ["jpeg", "image/jpeg"],
  ["svg", "image/svg+xml"],
  ["ogg", "audio/ogg"],
  ["flac", "audio/flac"],
  ["aac", "audio/aac"],
  ["pdf", "application/pdf"],
]);

const OWN_NAME = /^(.+)--([\da-f]{8})(\.\w+)$/;

/** One of a folder at a time: hundreds at once take a gigabyte. Films mostly lie apart, so that no picture waits for them. */
const reading = new SerialQueues();

async function describe(workspace: string, ref: ProjectFileAssetRef): Promise<ProjectAssetRecord | undefined> {
  const { assetId, projectId, relativePath, revision } = ref;
  const path = await realpath(join(workspace, relativePath)).catch(() => undefined);
  if (path === undefined || !relativePath.startsWith("assets/") || !(await isRegularFile(path))) return undefined;
  // By another name a listed file would pass for a new one, and a link leads to what belongs to others.
  const place = composed(relative(workspace, path).split(sep).join("/"));
  if (place !== composed(relativePath)) return undefined;
  // Whoever shares the user's server could name any file here. Only the program's own have the id in their name.
  const [, stem = "", id, extension = ""] = OWN_NAME.exec(basename(place)) ?? [];
  if (id !== assetId.slice(0, 8)) return undefined;
  const originalName = stem + extension;
  const mimeType = MORE_TYPES.get(extname(place).slice(1)) ?? mimeTypeForName(place);
  const digest = await reading.run(dirname(path), () => digestFile(path));
  const now = nowIso();
  return {
    backend: "project-file",
    assetId,
    projectId,
    relativePath,
    revision,
    originalName,
    kind: classifyProjectAsset(originalName, mimeType),
    mimeType,
    ...digest,
    createdAt: now,
    updatedAt: now,
    source: { type: "canvas-import" },
  };
}

/** By folder: a board asks for hundreds at once, and each of them would have the whole list written. */
const waiting = new Map<string, ProjectAssetRecord[]>();

/**
 * Cloud drives and backups leave out a project's hidden list, or put an older one in its place. What a reference names
 * is listed again when it is still there.
 */
export async function listAgain({ workspacePath, ref }: ProjectAssetReadInput, queues: WorkspaceQueues): Promise<void> {
  const found = await describe(await queues.current(workspacePath), ref);
  if (!found) return;
  const key = `${ref.projectId}\n${workspacePath}`;
  waiting.set(key, waiting.get(key) ?? []);
  waiting.get(key)?.push(found);
  await queues.run(workspacePath, async (workspace) => {
    const records = waiting.get(key);
    if (!records) return;
    waiting.delete(key);
    const manifest = await readProjectManifest(workspace, ref.projectId);
    const assets = [...manifest.assets];
    const known = new Set(listedFiles(manifest).flatMap(namesOf));
    for (const record of records) {
      const names = namesOf(record);
      if (names.some((name) => known.has(name))) continue;
      for (const name of names) known.add(name);
      assets.push(record);
    }
    if (assets.length > manifest.assets.length) await writeManifest(workspace, { ...manifest, assets });
  });
}

const namesOf = ({ assetId, relativePath }: ProjectAssetRecord): string[] => [assetId, composed(relativePath)];
