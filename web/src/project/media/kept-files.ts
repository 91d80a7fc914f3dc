import type { ProjectAssetRecord } from "../../lib/assets/records.ts";
import { isFields } from "../../lib/fields.ts";
import { getMediaBlob, keepMediaBlob } from "./media-store.ts";
import { projectFileKey } from "./project-file-references.ts";

// Files of projects that a desktop program made, on the web site: they lie in the page's database, and nodes name them
// as they do there.

/** The record stands in the file's name: both come and go together. */
export async function keepProjectFile(record: ProjectAssetRecord, content: Blob): Promise<void> {
  const name = encodeURIComponent(JSON.stringify(record));
  await keepMediaBlob(projectFileKey(record), new File([content], name, { type: record.mimeType }));
}

function recordIn(name: string): ProjectAssetRecord | undefined {
  try {
    const record: unknown = JSON.parse(decodeURIComponent(name));
    return isFields(record) ? (record as unknown as ProjectAssetRecord) : undefined;
  } catch {
    return undefined;
  }
}

export async function readKeptFile(
  ref: Pick<ProjectAssetRecord, "projectId" | "assetId">,
): Promise<{ bytes: Blob; record: ProjectAssetRecord } | null> {
  const file = await getMediaBlob(projectFileKey(ref)).catch(() => null);
  const record = file instanceof File ? recordIn(file.name) : undefined;
  return file && record ? { bytes: file, record } : null;
}
