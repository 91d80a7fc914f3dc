import { isForRoom } from "../../lib/storage/no-room.ts";
import { loadImageMeta, uploadImage } from "../../project/media/image-store.ts";
import { uploadMedia } from "../../project/media/media-store.ts";
import { type CanvasAssetTarget, storeCanvasImage, storeCanvasMedia } from "../../project/media/project-assets.ts";
import { DownloadStatusError, IMAGE_TIMEOUT } from "../../project/media/remote-download.ts";
import type { Size } from "../../types/canvas.ts";
import type { StoredMedia } from "../../types/media.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { audioMimeType } from "../config/audio-options.ts";
import type { VideoResult } from "../scripts/script-answers.ts";
import { RequestError } from "../shared/errors.ts";
import {
  assertMedium,
  createPatience,
  downloadFresh,
  downloadResult,
  forgetNoRoom,
  isLasting,
  soundFileName,
  tellOfLink,
  tellOfNoRoom,
  typedAs,
} from "../shared/media-answer.ts";

const sourceOf = (video: VideoResult): Blob | string => {
  const source = "blob" in video ? video.blob : video.url;
  if (!source) throw new RequestError(translate("apiErrors.noPlayableVideo"));
  return source;
};

type Places = [
  target: CanvasAssetTarget | undefined,
  inProject: (target: CanvasAssetTarget) => Promise<StoredMedia>,
  inPage: () => Promise<StoredMedia>,
];

const RETRY_MS = 3_000;

/**
 * Keeps a result with its project, or in the page's database when it belongs to none. A folder that can't take it,
 * because the disk is full or somebody removed it, doesn't cost the result either: it is paid for.
 */
async function storeOnce(...[target, inProject, inPage]: Places): Promise<StoredMedia> {
  if (!target) return inPage();
  try {
    return await inProject(target);
  } catch (error) {
    console.error("[generation] a result didn't get into its project's folder:", error);
    const kept = await inPage().catch((failure: unknown) => {
      throw isForRoom(failure) ? failure : error;
    });
    if (!kept.storageKey) throw error;
    return { ...kept, assetRef: { backend: "indexeddb", storageKey: kept.storageKey } };
  }
}

/** Nobody sends it a second time: where there is no room at all, it waits until the user has made some. */
async function store(...places: Places): Promise<StoredMedia> {
  try {
    for (;;) {
      try {
        return await storeOnce(...places);
      } catch (error) {
        if (!isForRoom(error)) throw error;
        tellOfNoRoom(places);
      }
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    }
  } finally {
    forgetNoRoom(places);
  }
}

async function readPicture(address: string, stop?: AbortSignal): Promise<Blob> {
  const picture = await downloadFresh(address, AbortSignal.timeout(IMAGE_TIMEOUT), { stop });
  await assertMedium(picture, translate("common.imageReadFailed"));
  return typedAs("image", picture, "image/png");
}

/**
 * The picture at an address. It is paid for: one that nobody may read, but everybody see, stays where it is, and so
 * does one that can't be had for as long as anybody waits.
 */
async function fetchPicture(address: string, stop?: AbortSignal): Promise<Blob | StoredMedia> {
  const waitToAskAgain = createPatience(stop);
  let size: Size | null = null;
  for (;;) {
    try {
      return await readPicture(address, stop);
    } catch (error) {
      if (error instanceof RequestError || stop?.aborted) throw error;
      const isGone = error instanceof DownloadStatusError && isLasting(error, address);
      if (isGone) throw new RequestError(translate("common.imageReadFailed"));
    }
    // It can be shown, so the network is there: the last attempt to read it was a fair one.
    if (size) break;
    size = await loadImageMeta(address);
    if (!size && !(await waitToAskAgain())) break;
  }
  tellOfLink();
  return { url: address, storageKey: "", ...size, bytes: 0, mimeType: "" };
}

export async function storeGeneratedImage(
  image: string,
  target?: CanvasAssetTarget,
  stop?: AbortSignal,
): Promise<StoredMedia> {
  const picture = /^https?:/i.test(image) ? await fetchPicture(image, stop) : image;
  if (!(picture instanceof Blob || typeof picture === "string")) return picture;
  return store(
    target,
    (place) => storeCanvasImage(picture, place),
    () => uploadImage(picture),
  );
}

async function readFilm(source: Blob | string, stop?: AbortSignal): Promise<Blob> {
  const film = source instanceof Blob ? source : await downloadResult(source, stop);
  await assertMedium(film, translate("apiErrors.videoDownloadFailed"));
  return typedAs("video", film, "video/mp4");
}

export async function storeGeneratedVideo(
  video: VideoResult,
  target?: CanvasAssetTarget,
  stop?: AbortSignal,
): Promise<StoredMedia> {
  const source = sourceOf(video);
  try {
    const film = await readFilm(source, stop);
    return await store(
      target,
      (place) => storeCanvasMedia(film, place),
      () => uploadMedia(film, "video"),
    );
  } catch (error) {
    // The film is there and paid for: its address is better than nothing.
    if (source instanceof Blob || stop?.aborted) throw error;
    tellOfLink();
    return { url: source, storageKey: "", bytes: 0, mimeType: video.mimeType || "video/mp4" };
  }
}

export function storeGeneratedAudio(audio: Blob, format = "mp3", target?: CanvasAssetTarget): Promise<StoredMedia> {
  const sound = typedAs("audio", audio, audioMimeType(format));
  return store(
    target,
    (place) => storeCanvasMedia(sound, { ...place, name: soundFileName(sound, format) }),
    () => uploadMedia(sound, "audio"),
  );
}
