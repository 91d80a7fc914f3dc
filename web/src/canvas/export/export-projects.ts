/*
 * Packs whole projects into one zip: a manifest first, then the media and the file assets of each
 * project. The work has two passes. The first looks up what exists and notes paths, types and
 * sizes; the second is a generator that reads every file again, one by one, as the archive takes
 * it. Only the notes are held between the passes, so the media need not fit into memory together.
 */
import type { ProjectAssetRecord } from "../../lib/assets/records.ts";
import { getImageBlob } from "../../project/media/image-store.ts";
import { getMediaBlob } from "../../project/media/media-store.ts";
import { statSyncedProjectAsset } from "../../project/media/project-assets.ts";
import { collectProjectFileAssetRefs } from "../../project/media/project-file-references.ts";
import { readProjectFile } from "../../project/media/project-files.ts";
import { collectMediaStorageKeys } from "../../project/media/storage-references.ts";
import type { Project } from "../../types/canvas.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { extensionFromMimeType, sanitizeFileName, saveZip, type ZipMember } from "./zip.ts";

interface ArchivedFile {
  storageKey: string;
  path: string;
  mimeType: string;
  bytes: number;
}
interface ArchivedProject {
  project: Omit<Project, "workspacePath">;
  files: ArchivedFile[];
  assets: ProjectAssetRecord[];
}

/**
 * The prefix picks the store: "image:abc" is looked up among the images, "video:xyz" among the
 * other media.
 */
const readStored = (key: string) => (key.startsWith("image:") ? getImageBlob : getMediaBlob)(key);
const folderOf = (projectId: string) => `projects/${sanitizeFileName(projectId)}/files`;

/** What there is of a project, without reading a file. */
async function describe({ workspacePath: _, ...project }: Project): Promise<ArchivedProject> {
  const files: ArchivedFile[] = [];
  for (const storageKey of collectMediaStorageKeys(project)) {
    const blob = await readStored(storageKey);
    // A key without a blob gets no entry, so the manifest does not promise it and the export goes
    // on.
    if (!blob) continue;
    // "image:abc" holding image/jpeg becomes image_abc.jpg. Without a type the key decides:
    // "video:xyz" becomes video_xyz.bin.
    const name = `${sanitizeFileName(storageKey)}.${extensionFromMimeType(blob.type, storageKey)}`;
    const mimeType = blob.type || "application/octet-stream";
    files.push({ storageKey, path: `${folderOf(project.id)}/${name}`, mimeType, bytes: blob.size });
  }
  const records = await Promise.all(collectProjectFileAssetRefs(project).map(statSyncedProjectAsset));
  return { project, files, assets: records.filter((record) => record !== null) };
}

async function* members(projects: readonly ArchivedProject[]): AsyncGenerator<ZipMember> {
  const manifest = { app: "lumavane", version: 3, exportedAt: new Date().toISOString(), projects };
  yield { name: "projects.json", data: JSON.stringify(manifest, null, 2) };
  for (const { project, files, assets } of projects) {
    for (const { storageKey, path } of files) {
      const data = await readStored(storageKey);
      if (data) yield { name: path, data };
    }
    for (const record of assets) {
      const file = await readProjectFile(record);
      if (file) yield { name: `${folderOf(project.id)}/${record.relativePath}`, data: file.bytes };
    }
  }
}

/** Saves whole projects with all their media. */
export async function exportProjectsZip(
  projects: readonly Project[],
  name: string = translate("canvas.export.defaultProjectName"),
): Promise<void> {
  const archived = await Promise.all(projects.map(describe));
  // Passes a function, not a running generator: a generator can be run through only once, and
  // nothing is read before saveZip calls it.
  await saveZip(() => members(archived), name);
}
