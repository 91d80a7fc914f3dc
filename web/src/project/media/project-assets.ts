/*
 * Stores media for canvas nodes and gives back what is needed to find it again. Where the host's
 * bridge is present, bytes go through writeAsset into the project's folder and get a project-file
 * reference; elsewhere they go to the page's own database and are known by a storage key. Reading
 * runs the other way: the reference's backend, and for the database the prefix of its key, picks
 * the store. Restoring follows the same split, but reports failure as a value where the storing
 * functions throw.
 */
import {
  LARGE_FILE,
  type ProjectAssetCommit,
  type ProjectAssetKind,
  type ProjectAssetRestoreInput,
  type ProjectAssetSource,
} from "../../lib/assets/records.ts";
import { randomId } from "../../lib/ids.ts";
import { messageOf } from "../../lib/message-of.ts";
import type { Size } from "../../types/canvas.ts";
import type { AssetRef, StoredMedia } from "../../types/media.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { useProjectStore } from "../store/project-store.ts";
import { getImageBlob, resolveImageUrl, setImageBlob, uploadImage } from "./image-store.ts";
import { readLibraryAssetBlob, readLibraryAssetUrl } from "./library-files.ts";
import { measurePicture, measurePlayable } from "./media-meta.ts";
import { getMediaBlob, type MediaKind, resolveMediaUrl, setMediaBlob, uploadMedia } from "./media-store.ts";
import { cacheProjectFile, projectBridge, readProjectFileUrl, readSyncedProjectAsset } from "./project-files.ts";
import { foldersFound, recordedWorkspace } from "./project-folders.ts";
import { downloadRemoteMedia } from "./remote-download.ts";

export {
  isCanvasAssetMissing,
  onCanvasAssetChanged,
  readSyncedProjectAsset,
  statSyncedProjectAsset,
} from "./project-files.ts";

const UNAVAILABLE = "Project workspace is unavailable on this platform";

type WorkspaceReply = { ok: true; path: string } | { ok: false; error: string };
export interface WorkspaceInput {
  projectId: string;
  projectTitle?: string;
  /** Holds only for a project that has no folder recorded. */
  workspacePath?: string;
  canvasId?: string;
}

/** Where a medium belongs. */
export interface CanvasAssetTarget extends WorkspaceInput {
  canvasId: string;
  nodeId?: string;
  name?: string;
  mimeType?: string;
  source: ProjectAssetSource;
}

/** A medium that was stored, with its place. */
export type StoredCanvasMedia = StoredMedia & { assetRef: AssetRef };

/**
 * Requests still running, by project id. An entry goes when its request settles, so a failed one
 * can be tried again.
 */
const requested = new Map<string, Promise<WorkspaceReply>>();

async function requestWorkspace(projectId: string, projectTitle: string): Promise<WorkspaceReply> {
  const agent = window.lumavane?.agent;
  if (!agent) return { ok: false, error: UNAVAILABLE };
  try {
    const reply = await agent.ensureProjectWorkspace(projectId, projectTitle);
    // Once recorded, the path is found through recordedWorkspace, and later calls don't ask the
    // host again.
    if (reply.ok) useProjectStore.getState().setProjectWorkspacePath(projectId, reply.path);
    return reply;
  } catch (error) {
    // A rejected call becomes an ordinary reply, so everyone who shares the promise needs only to
    // check ok.
    return { ok: false, error: messageOf(error) };
  }
}

/** The project's folder; one that has none gets it from the host. */
export async function ensureProjectAssetWorkspace(input: WorkspaceInput): Promise<WorkspaceReply> {
  const { projectId, projectTitle = "" } = input;
  // Folders that were moved are looked up first: a path read before this settles may still be the
  // old one.
  await foldersFound();
  const path = recordedWorkspace(projectId) ?? input.workspacePath;
  if (path) return { ok: true, path };
  // The folder's name comes from the title, so two requests at once could make two folders.
  const running = requested.get(projectId);
  if (running !== undefined) return running;
  // Nothing is awaited between the look into the map and the entry made below, so two callers
  // can't both get past the check. The deletion runs in a later microtask at the earliest, so it
  // can't come before the entry.
  const request = requestWorkspace(projectId, projectTitle).finally(() => requested.delete(projectId));
  requested.set(projectId, request);
  return request;
}

/**
 * The subtype without its parameters and signs serves as extension: "image/svg+xml;charset=utf-8"
 * gives "svgxml". A type without a slash gives "bin".
 */
function fileName(mimeType: string): string {
  const extension = (mimeType.split(";")[0] ?? "").split("/")[1]?.replace(/[^a-z0-9]/gi, "");
  return `asset-${randomId(8)}.${extension || "bin"}`;
}

/** What the host gets of a file. */
export const contentForHost = async (blob: Blob): Promise<Uint8Array | Blob> =>
  blob.size < LARGE_FILE ? new Uint8Array(await blob.arrayBuffer()) : blob;

async function writeAsset(blob: Blob, target: CanvasAssetTarget): Promise<ProjectAssetCommit & { url: string }> {
  const bridge = projectBridge();
  if (!bridge) throw new Error(UNAVAILABLE);
  // Read before the folder is asked for, so that a small file that can't be read doesn't cause a
  // folder to be made.
  const bytes = await contentForHost(blob);
  const workspace = await ensureProjectAssetWorkspace(target);
  if (!workspace.ok) throw new Error(workspace.error || UNAVAILABLE);
  const { projectId, canvasId, nodeId, source } = target;
  const mimeType = target.mimeType || blob.type || "application/octet-stream";
  // Ids that the source names itself win over those of the target, and nodeId is left out when
  // neither has one.
  const reply = await bridge.write({
    projectId,
    workspacePath: workspace.path,
    name: target.name || fileName(mimeType),
    mimeType,
    bytes,
    source: {
      ...source,
      canvasId: source.canvasId || canvasId,
      ...((source.nodeId || nodeId) && { nodeId: source.nodeId || nodeId }),
    },
  });
  if (!reply.ok) throw new Error(reply.error);
  const { record, ref } = reply.value;
  // The user's own file can change or go; what the page has made needn't be copied.
  const copied = blob instanceof File && bytes === blob ? await readProjectFileUrl(ref, "") : "";
  // A File below LARGE_FILE is cached as the bytes already read from it. From that size on it gets
  // the address of the stored copy, and the File itself is cached only if that address comes back
  // empty. Any other blob is cached as it is.
  return { record, ref, url: copied || cacheProjectFile(record, blob instanceof File ? bytes : blob) };
}

const written = ({ record, ref, url }: ProjectAssetCommit & { url: string }): StoredCanvasMedia => ({
  url,
  assetRef: ref,
  bytes: record.bytes,
  mimeType: record.mimeType,
});

const inDatabase = <T extends StoredMedia>(stored: T): T =>
  stored.storageKey ? { ...stored, assetRef: { backend: "indexeddb", storageKey: stored.storageKey } } : stored;

/**
 * On the web a picture that can't be downloaded stays at its address and has no reference. Whoever knows the size of a
 * picture says it: the page would hold still while it measures a photograph.
 */
export async function storeCanvasImage(
  image: Blob | string,
  target: CanvasAssetTarget,
  known?: Size,
): Promise<StoredMedia> {
  if (!projectBridge()) return inDatabase(await uploadImage(image, { size: known }));
  const blob = image instanceof Blob ? image : await downloadRemoteMedia(image);
  const size = known ?? (await measurePicture(blob));
  // Thrown before writeAsset runs, so an unreadable picture leaves no file in the project's
  // folder.
  if (!size) throw new Error(translate("common.imageReadFailed"));
  return { ...written(await writeAsset(blob, target)), ...size };
}

/**
 * An empty type gives "file". The result also serves as key prefix in restoreInDatabase.
 */
const mediaKind = (mimeType: string): MediaKind =>
  mimeType.startsWith("video/") ? "video" : mimeType.startsWith("audio/") ? "audio" : "file";

/**
 * Unlike a picture, a medium given by its address is downloaded on the web too, so a failed
 * download rejects there as well.
 */
export async function storeCanvasMedia(media: Blob | string, target: CanvasAssetTarget): Promise<StoredMedia> {
  const blob = media instanceof Blob ? media : await downloadRemoteMedia(media);
  if (!projectBridge()) return inDatabase(await uploadMedia(blob, mediaKind(blob.type)));
  // First what is paid for.
  const stored = written(await writeAsset(blob, target));
  return { ...stored, ...(await measurePlayable(blob)) };
}

export async function storeCanvasModelFile(file: File, target?: CanvasAssetTarget): Promise<StoredMedia> {
  // Without a target there is no project to write into, so the file goes to the database even
  // where the bridge exists.
  if (!target || !projectBridge()) return uploadMedia(file, "glb");
  // Browsers leave the type empty for extensions they don't know; writeAsset would then fall back
  // to a general binary type.
  const mimeType = file.type || "model/gltf-binary";
  return written(await writeAsset(file, { ...target, name: target.name || file.name, mimeType }));
}

/** Where a medium is kept; nothing for one that only has an address. */
export const keptRef = ({ assetRef, storageKey }: Pick<StoredMedia, "assetRef" | "storageKey">): AssetRef | undefined =>
  assetRef ?? (storageKey ? { backend: "indexeddb", storageKey } : undefined);

/** A displayable address for any reference; the fallback when there is none. */
export async function resolveCanvasAssetUrl(ref: AssetRef | null | undefined, fallback = ""): Promise<string> {
  if (!ref) return fallback;
  if (ref.backend === "project-file") return readProjectFileUrl(ref, fallback);
  if (ref.backend === "library-file") return readLibraryAssetUrl(ref, fallback);
  // Pictures have a store of their own: "image:abc" is looked up there, "video:abc" or "glb:abc"
  // among the other media.
  const resolve = ref.storageKey.startsWith("image:") ? resolveImageUrl : resolveMediaUrl;
  return resolve(ref.storageKey, fallback).catch(() => fallback);
}

export async function getCanvasAssetBlob(ref: AssetRef): Promise<Blob | null> {
  if (ref.backend === "project-file") return (await readSyncedProjectAsset(ref))?.blob ?? null;
  if (ref.backend === "library-file") return readLibraryAssetBlob(ref);
  const read = ref.storageKey.startsWith("image:") ? getImageBlob : getMediaBlob;
  // A failed read gives null instead of rejecting, just as a project file that can't be had does.
  return read(ref.storageKey).catch(() => null);
}

export interface SyncedAssetInput
  extends WorkspaceInput,
    Omit<ProjectAssetRestoreInput, "workspacePath" | "bytes" | "source"> {
  kind: ProjectAssetKind;
  blob: Blob;
  source?: ProjectAssetSource;
}

type RestoreReply = { ok: true; ref: AssetRef; workspacePath?: string } | { ok: false; error: string };

/** Puts a file back under its old identity. */
export async function restoreSyncedAsset(input: SyncedAssetInput): Promise<RestoreReply> {
  // Taken out so that the rest can be spread into the host's request: the folder is determined
  // anew below, and the blob is sent as bytes.
  const { projectTitle: _, canvasId: __, workspacePath: ___, blob, ...asset } = input;
  try {
    const bridge = projectBridge();
    // Here the file gets a new random key, so the caller has to keep the returned reference in
    // place of the old one.
    if (!bridge) return { ok: true, ref: await restoreInDatabase(blob) };
    const workspace = await ensureProjectAssetWorkspace(input);
    if (!workspace.ok) return { ok: false, error: workspace.error || UNAVAILABLE };
    const reply = await bridge.restore({
      ...asset,
      source: asset.source ?? { type: "webdav-restore" },
      workspacePath: workspace.path,
      bytes: new Uint8Array(await blob.arrayBuffer()),
    });
    return reply.ok ? { ok: true, ref: reply.value.ref, workspacePath: workspace.path } : reply;
  } catch (error) {
    // Failures of the database, the host and the reading of the blob all end here, so callers
    // check ok and needn't catch.
    return { ok: false, error: messageOf(error) };
  }
}

async function restoreInDatabase(blob: Blob): Promise<AssetRef> {
  const image = blob.type.startsWith("image/");
  // The prefix must fit the store written to below, since reading goes by it: "image/png" gives an
  // "image:" key in the picture store, "audio/ogg" an "audio:" key in the media store. STORAGE_KEY
  // in storage-references.ts lists the prefixes it finds in stored texts, so a new one has to be
  // added there too.
  const storageKey = `${image ? "image" : mediaKind(blob.type)}:${randomId()}`;
  await (image ? setImageBlob : setMediaBlob)(storageKey, blob);
  return { backend: "indexeddb", storageKey };
}
