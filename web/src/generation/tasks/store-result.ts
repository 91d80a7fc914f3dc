import { messageOf } from "../../lib/message-of.ts";
import { raceAbort } from "../../lib/race-abort.ts";
import { discardRemoteImage, releaseRemoteImageLease, uploadRemoteImage } from "../../project/media/image-store.ts";
import { RemoteMediaCleanupError } from "../../project/media/keyed-blob-store.ts";
import { loadImageMeta, loadPlayableMeta } from "../../project/media/media-meta.ts";
import { discardRemoteMedia, releaseRemoteMediaLease, uploadRemoteMedia } from "../../project/media/media-store.ts";
import { type CanvasAssetTarget, storeCanvasImage, storeCanvasMedia } from "../../project/media/project-assets.ts";
import { projectBridge } from "../../project/media/project-files.ts";
import { DownloadStatusError } from "../../project/media/remote-download.ts";
import type { StoredMedia } from "../../types/media.ts";
import type { RemoteMediaTask, RemoteTaskRunContext } from "../../types/remote-task.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import type { GenerationResult } from "../adapters/contract.ts";
import { audioMimeType } from "../config/audio-options.ts";
import { RequestError } from "../shared/errors.ts";
import { assertMedium, downloadFresh, isLasting, soundFileName, tellOfLink, typedAs } from "../shared/media-answer.ts";
import { holdsKey } from "../shared/sent-keys.ts";
import { isNetworkFailure, isRetryableStatus, TemporaryDeliveryError } from "./errors.ts";
import { isAskedAgain } from "./node-task.ts";
import type { StoreTaskResult, TaskOutput, TaskPlace } from "./services.ts";

const REFUSALS = {
  image: "common.imageReadFailed",
  video: "apiErrors.videoDownloadFailed",
  audio: "apiErrors.audioGenerationFailed",
} as const;

const ADDRESS = /^(?:https?|data|blob):/i;
/** Shorter ones are paths, which look alike. */
const BASE64 = /^[a-z0-9+/\s]{64,}={0,2}\s*$/i;

/** An address that may be fetched, for whatever a service calls its result. */
export function mediaAddress(source: string, mimeType: string): string | undefined {
  const text = source.trim();
  if (ADDRESS.test(text)) return text;
  return BASE64.test(text) ? `data:${mimeType};base64,${text}` : undefined;
}

interface Source {
  source: Blob | string;
  mimeType: string;
}

function sourceOf(result: GenerationResult, { outputFormat = "mp3" }: RemoteMediaTask): Source {
  if (result.kind === "image") return { source: result.sources[0] ?? "", mimeType: "image/png" };
  const mimeType = result.kind === "video" ? "video/mp4" : audioMimeType(outputFormat);
  const isTold = result.mimeType.startsWith(`${result.kind}/`);
  return { source: result.source, mimeType: isTold ? result.mimeType : mimeType };
}

async function download(address: string, task: RemoteMediaTask, { signal }: RemoteTaskRunContext): Promise<Blob> {
  const { capability } = task;
  try {
    return await downloadFresh(address, signal, { isLate: isAskedAgain(task) });
  } catch (cause) {
    const isAnswered = cause instanceof DownloadStatusError;
    const refusal =
      isAnswered && capability === "audio"
        ? `Failed to download remote audio (${cause.status})`
        : translate(REFUSALS[capability]);
    const error = isAnswered ? new RequestError(refusal, { cause }) : cause;
    if (signal.aborted || (isAnswered && !isRetryableStatus(cause))) throw error;
    throw new TemporaryDeliveryError(error, { isOutside: !isLasting(cause, address) });
  }
}

/** The page's database can be busy for a moment, or find no room. */
function whyNotStored(error: unknown): unknown {
  const cause = error instanceof RemoteMediaCleanupError ? error.cause : error;
  return cause instanceof DOMException && cause.name !== "AbortError" ? new TemporaryDeliveryError(cause) : error;
}

/** The result's bytes. A page or a message of the service is never taken for them. */
async function read(task: RemoteMediaTask, result: GenerationResult, context: RemoteTaskRunContext): Promise<Blob> {
  const refusal = translate(REFUSALS[task.capability]);
  const { source, mimeType } = sourceOf(result, task);
  const address = source instanceof Blob ? undefined : mediaAddress(source, mimeType);
  if (result.kind !== task.capability || (!address && !(source instanceof Blob))) throw new RequestError(refusal);
  const blob = address ? await download(address, task, context) : (source as Blob);
  await assertMedium(blob, refusal);
  return typedAs(task.capability, blob, mimeType);
}

const SHOWN_WITHIN_MS = 20_000;

/** Until it is seen, a hidden page may load no film and no sound. */
const nextLook = (signal: AbortSignal) =>
  new Promise<unknown>((look) => document.addEventListener("visibilitychange", look, { once: true, signal }));

/** What can be shown from its address, although its service lets no page read it. */
async function measureThere(url: string, { signal, mimeType }: { signal: AbortSignal; mimeType: string }) {
  const isImage = mimeType.startsWith("image/");
  if (!isImage && document.hidden) await raceAbort(nextLook(signal), signal);
  const within = AbortSignal.any([signal, AbortSignal.timeout(SHOWN_WITHIN_MS)]);
  if (isImage) return loadImageMeta(url, { signal: within });
  const meta = await loadPlayableMeta(url, mimeType, within);
  return meta.durationMs === undefined ? null : meta;
}

/**
 * Without the host nobody can fetch such a result. It is paid for, so its node shows it from where it is. That it can
 * be shown proves that the network is there, and a last attempt to read it that nothing else was in the way.
 */
async function readOrShow(
  task: RemoteMediaTask,
  result: GenerationResult,
  context: RemoteTaskRunContext,
): Promise<Blob | StoredMedia> {
  try {
    return await read(task, result, context);
  } catch (error) {
    const { source, mimeType } = sourceOf(result, task);
    if (projectBridge() || typeof source !== "string" || !/^https?:/i.test(source) || !isNetworkFailure(error)) {
      throw error;
    }
    // The node would show and keep the key. Its task still leads to the result.
    if (holdsKey(source)) throw new RequestError(translate(REFUSALS[task.capability]));
    const { signal } = context;
    const meta = await measureThere(source, { signal, mimeType }).catch(() => null);
    if (!meta) throw error;
    return read(task, result, context).catch((again: unknown) => {
      if (signal.aborted || !isNetworkFailure(again)) throw again;
      tellOfLink();
      return { url: source, storageKey: "", bytes: 0, mimeType, ...meta };
    });
  }
}

async function storeInDatabase(
  { capability }: RemoteMediaTask,
  blob: Blob,
  context: RemoteTaskRunContext,
): Promise<TaskOutput> {
  const isImage = capability === "image";
  const stored = isImage ? uploadRemoteImage(blob, context) : uploadRemoteMedia(blob, capability, context);
  const media = await stored.catch((error: unknown) => {
    throw context.signal.aborted ? error : whyNotStored(error);
  });
  return {
    media,
    keep: () => (isImage ? releaseRemoteImageLease : releaseRemoteMediaLease)(media),
    discard: () => (isImage ? discardRemoteImage : discardRemoteMedia)(media),
  };
}

async function storeInProject(task: RemoteMediaTask, blob: Blob, place: TaskPlace): Promise<StoredMedia> {
  const target: CanvasAssetTarget = {
    ...place,
    ...(task.capability === "audio" && { name: soundFileName(blob, task.outputFormat ?? "mp3") }),
    source: { type: "generated", ...task.scriptSource },
  };
  return (task.capability === "image" ? storeCanvasImage : storeCanvasMedia)(blob, target);
}

/** The user's folder is his: a file that has arrived there stays. */
const asFile = (media: StoredMedia): TaskOutput => ({ media, keep: () => {}, discard: async () => {} });

/** When a node can't be written, the next attempt shows the file that is there, and makes no other copy of it. */
const files = new WeakMap<GenerationResult, StoredMedia>();
/** What has arrived and found no room isn't fetched again. */
const arrived = new WeakMap<GenerationResult, Blob>();

/** On the desktop a result becomes a file of its project, elsewhere a leased blob of the page's database. */
export const storeTaskResult: StoreTaskResult = async (task, result, findPlace, context) => {
  const file = files.get(result);
  if (file) return findPlace() && asFile(file);
  const blob = arrived.get(result) ?? (await readOrShow(task, result, context));
  if (blob instanceof Blob) arrived.set(result, blob);
  const place = findPlace();
  if (!place) return undefined;
  if (!(blob instanceof Blob)) return asFile(blob);
  if (!projectBridge()) return storeInDatabase(task, blob, context);
  try {
    const media = await storeInProject(task, blob, place);
    files.set(result, media);
    return asFile(media);
  } catch (error) {
    // The disk is full, or somebody removed the folder. The result is paid for: the page keeps it.
    console.error(
      `[remote-media-task] the result of ${task.id} didn't get into its project's folder: ${messageOf(error)}`,
    );
    return storeInDatabase(task, blob, context);
  }
};
