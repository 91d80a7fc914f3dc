/*
 * Gives the sync one way to find, read and store media, wherever they are kept: as blobs of the
 * page, as files in project folders on the desktop, or as project files in the browser's database.
 * The sync asks the places in turn which one keeps a medium and then works with that one alone.
 * Finding tells size and type, and for project files also hash and record, by which the sync
 * decides what to transfer. Receiving downloads, stores under the medium's own key or reference,
 * and reports how it went.
 */
import { classifyProjectAsset } from "../../lib/assets/names.ts";
import type { ProjectAssetReadInput, ProjectAssetRecord } from "../../lib/assets/records.ts";
import type { LumavaneBridge } from "../../lib/desktop/types.ts";
import { getImageBlob, keepImageBlob } from "../../project/media/image-store.ts";
import { keepProjectFile, readKeptFile } from "../../project/media/kept-files.ts";
import { getMediaBlob, keepMediaBlob } from "../../project/media/media-store.ts";
import { tellProjectFile } from "../../project/media/project-files.ts";
import type { ProjectFileAssetRef } from "../../types/media.ts";
import type { LocalMedium, MediaPlace } from "../contract.ts";
import type { Medium } from "../travel.ts";
import type { WebdavFileEntry } from "../webdav/manifest.ts";
import { workspaceOf } from "../workspaces.ts";
import { isBelow } from "./file-entries.ts";
import { together } from "./together.ts";

const isImage = ({ key }: Medium) => key.startsWith("image:");
/**
 * Reading and keeping must split by the same prefix, or a received file would be looked for in the
 * wrong store.
 */
const readBlob = (medium: Medium) => (isImage(medium) ? getImageBlob : getMediaBlob)(medium.key);
/**
 * There is no hash here, so the sync compares such media with the server by size.
 */
const factsOf = (blob: Blob): LocalMedium => ({ bytes: blob.size, mimeType: blob.type });

/** What the page keeps in its own database. */
export const pageBlobs: MediaPlace = {
  // It accepts everything and therefore has to be asked last.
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
    // An empty file may come without content and still becomes a blob of zero bytes. The type is
    // taken from the manifest's entry.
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
  // For "assets/a/b.png" without a name in the entry this gives "b.png".
  const originalName = entry.originalName || relativePath.split("/").at(-1) || "asset";
  const kind = entry.kind ?? classifyProjectAsset(originalName, mimeType);
  const source = entry.source ?? ({ type: "webdav-restore" } as const);
  return {
    projectId,
    assetId,
    relativePath,
    revision,
    originalName,
    kind,
    mimeType,
    source,
    ...(createdAt && { createdAt }),
  };
}

/** All files of a project lie below one folder. What is named by another machine may be anything. */
const isSound = ({ projectId, assetId, relativePath, revision }: ProjectFileAssetRef): boolean =>
  projectId !== "" && assetId !== "" && Number.isInteger(revision) && isBelow("assets", relativePath);

/**
 * Undefined when there is no reference, when it is unsound, or when its project has no workspace
 * here. Finding and reading then answer null, receiving "unplaced".
 */
function placeOf({ ref }: Medium): ProjectAssetReadInput | undefined {
  const workspacePath = ref && isSound(ref) && workspaceOf(ref.projectId);
  return workspacePath ? { workspacePath, ref } : undefined;
}

/** Files in the folders of projects, which go past the page. */
function inWorkspaces({ find }: Pick<LumavaneBridge["sync"], "find">): MediaPlace {
  // Wrapped once for the place and not per call, so that lookups made at the same time pass
  // through the same wrapper.
  const recordOf = together(find);
  return {
    keeps: hasFile,
    async find(medium) {
      const file = placeOf(medium);
      const record = file && (await recordOf(file));
      return record ? factsOfRecord(record) : null;
    },
    // Hands over only where the file lies. Whether it can still be read shows when the client
    // sends it.
    async source(medium) {
      const file = placeOf(medium);
      return file ? { kind: "project", file } : null;
    },
    async receive(client, entry, medium) {
      const place = placeOf(medium);
      // Nothing is downloaded in this case, and the sync doesn't mark the file as lost, since the
      // server may well have it.
      if (!place) return "unplaced";
      const asset = { ...recordFor(place.ref, entry), workspacePath: place.workspacePath };
      const reply = await client.get(entry.path, { kind: "project", asset }, entry);
      if (reply.state === "done")
        tellProjectFile({ type: "changed", record: reply.commit?.record as ProjectAssetRecord });
      return reply.state;
    },
  };
}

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
    // The kept record needs a hash, and here it comes from the entry, so without one the download
    // isn't begun.
    if (!ref || !isSound(ref) || !entry.sha256) return "unplaced";
    const reply = await client.get(entry.path, { kind: "page" }, entry);
    if (reply.state !== "done") return reply.state;
    const now = new Date().toISOString();
    const { bytes, sha256 } = entry;
    // The order matters: a createdAt in the entry replaces the present time, while updatedAt stays
    // the time of arrival.
    const record = { createdAt: now, updatedAt: now, ...recordFor(ref, entry), bytes, sha256 };
    // Stored before it is told, so that whoever hears of the change can already read the file.
    await keepProjectFile({ backend: "project-file", ...record }, reply.content ?? new Blob());
    tellProjectFile({ type: "changed", record: { backend: "project-file", ...record } });
    return "done";
  },
};

/**
 * A function, so the bridge is looked for each time a sync opens its media and not when the module
 * loads.
 */
export const projectFiles = (): MediaPlace => (window.lumavane ? inWorkspaces(window.lumavane.sync) : inDatabase);
