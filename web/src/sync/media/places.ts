import { classifyProjectAsset } from "../../lib/assets/names.ts";
import type { ProjectAssetRecord } from "../../lib/assets/records.ts";
import { getImageBlob, keepImageBlob } from "../../project/media/image-store.ts";
import { keepProjectFile, readKeptFile } from "../../project/media/kept-files.ts";
import { getMediaBlob, keepMediaBlob } from "../../project/media/media-store.ts";
import type { ProjectFileAssetRef } from "../../types/media.ts";
import type { LocalMedium, MediaPlace } from "../contract.ts";
import type { Medium } from "../travel.ts";
import type { WebdavFileEntry } from "../webdav/manifest.ts";
import { workspaceOf } from "../workspaces.ts";
import { isBelow } from "./file-entries.ts";

const isImage = ({ key }: Medium) => key.startsWith("image:");
const readBlob = (medium: Medium) => (isImage(medium) ? getImageBlob : getMediaBlob)(medium.key);
const factsOf = (blob: Blob): LocalMedium => ({ bytes: blob.size, mimeType: blob.type });

/** What the page keeps in its own database. */
export const pageBlobs: MediaPlace = {
  keeps: () => true,
  async find(medium) {
    const blob = await readBlob(medium);
    return blob && factsOf(blob);
  },
  async source(medium) {
    const blob = await readBlob(medium);
    return blob && { kind: "page", blob };
  },
  async receive(client, entry, medium) {
    const reply = await client.get(entry.path, { kind: "page" }, entry);
    if (reply.state !== "done") return reply.state;
    const blob = new Blob(reply.content ? [reply.content] : [], { type: entry.mimeType });
    await (isImage(medium) ? keepImageBlob : keepMediaBlob)(medium.key, blob);
    return "done";
  },
};

const hasFile = (medium: Medium): medium is Required<Medium> => medium.ref !== undefined;
const factsOfRecord = (record: ProjectAssetRecord): LocalMedium => ({
  bytes: record.bytes,
  mimeType: record.mimeType,
  sha256: record.sha256,
  record,
});

/** The reference says where a file belongs, since by it the file is found again; the entry says what it is. */
function recordFor(ref: ProjectFileAssetRef, entry: WebdavFileEntry) {
  const { projectId, assetId, relativePath, revision } = ref;
  const { mimeType, createdAt } = entry;
  const originalName = entry.originalName || relativePath.split("/").at(-1) || "asset";
  const kind = entry.kind ?? classifyProjectAsset(originalName, mimeType);
  const source = entry.source ?? ({ type: "webdav-restore" } as const);
  return {
    ...{ projectId, assetId, relativePath, revision, originalName, kind, mimeType, source },
    ...(createdAt && { createdAt }),
  };
}

/** Below this folder lie all files of a project, and nothing else. */
const FOLDER = "assets";

/** Files in the folders of projects, which go past the page. */
const inWorkspaces = (bridge: NonNullable<Window["lumavane"]>["projectAssets"]): MediaPlace => ({
  keeps: hasFile,
  async find({ ref }) {
    const workspacePath = ref && workspaceOf(ref.projectId);
    if (!workspacePath) return null;
    const reply = await bridge.stat({ workspacePath, ref });
    return reply.ok && reply.value.status === "ready" ? factsOfRecord(reply.value.record) : null;
  },
  async source({ ref }) {
    const workspacePath = ref && workspaceOf(ref.projectId);
    return workspacePath ? { kind: "project", file: { workspacePath, ref } } : null;
  },
  async receive(client, entry, { ref }) {
    const workspacePath = ref && workspaceOf(ref.projectId);
    if (!workspacePath || !isBelow(FOLDER, ref.relativePath)) return "unplaced";
    const asset = { ...recordFor(ref, entry), workspacePath };
    return (await client.get(entry.path, { kind: "project", asset }, entry)).state;
  },
});

/** The same files on the web site, which has no folders. */
const inDatabase: MediaPlace = {
  keeps: hasFile,
  async find({ ref }) {
    const kept = ref && (await readKeptFile(ref));
    return kept ? factsOfRecord(kept.record) : null;
  },
  async source({ ref }) {
    const kept = ref && (await readKeptFile(ref));
    return kept ? { kind: "page", blob: kept.bytes } : null;
  },
  async receive(client, entry, { ref }) {
    if (!ref || !entry.sha256) return "unplaced";
    const reply = await client.get(entry.path, { kind: "page" }, entry);
    if (reply.state !== "done") return reply.state;
    const now = new Date().toISOString();
    const { bytes, sha256 } = entry;
    const record = { createdAt: now, updatedAt: now, ...recordFor(ref, entry), bytes, sha256 };
    await keepProjectFile({ backend: "project-file", ...record }, reply.content ?? new Blob());
    return "done";
  },
};

export const projectFiles = (): MediaPlace =>
  window.lumavane ? inWorkspaces(window.lumavane.projectAssets) : inDatabase;
