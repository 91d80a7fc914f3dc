import { translate } from "../../app/i18n/runtime.ts";
import { uploadMedia, uploadRemoteMedia } from "../../canvas/media/media-store.ts";
import { type CanvasAssetTarget, storeCanvasMedia } from "../../canvas/media/project-assets.ts";
import { downloadDirectly } from "../../canvas/media/remote-download.ts";
import type { StoredMedia } from "../../types/media.ts";
import type { RemoteTaskRunContext } from "../../types/remote-task.ts";
import { audioMimeType } from "../config/audio-options.ts";
import type { VideoResult } from "../scripts/script-answers.ts";
import { RequestError } from "../shared/errors.ts";
import { assertNoJsonBody } from "../shared/media-answer.ts";

const sourceOf = (video: VideoResult): Blob | string => {
  const source = "blob" in video ? video.blob : video.url;
  if (!source) throw new RequestError(translate("apiErrors.noPlayableVideo"));
  return source;
};

const store = (film: Blob, target: CanvasAssetTarget | undefined): Promise<StoredMedia> =>
  target ? storeCanvasMedia(film, target) : uploadMedia(film, "video");

async function readFilm(source: Blob | string): Promise<Blob> {
  const film = source instanceof Blob ? source : await downloadDirectly(source);
  await assertNoJsonBody(film, translate("apiErrors.videoDownloadFailed"));
  return film;
}

/** Keeps a film with its project, or in the page's database when it belongs to none. */
export async function storeGeneratedVideo(video: VideoResult, target?: CanvasAssetTarget): Promise<StoredMedia> {
  const source = sourceOf(video);
  try {
    return await store(await readFilm(source), target);
  } catch (error) {
    // The film is there and paid for: its address is better than nothing.
    if (source instanceof Blob) throw error;
    return { url: source, storageKey: "", bytes: 0, mimeType: video.mimeType || "video/mp4" };
  }
}

/** Keeps the film of a long task until a canvas claims it. */
export const storeRemoteVideo = async (video: VideoResult, context: RemoteTaskRunContext): Promise<StoredMedia> =>
  uploadRemoteMedia(sourceOf(video), "video", context);

const typed = (audio: Blob, format: string) =>
  audio.type.startsWith("audio/") ? audio : new Blob([audio], { type: audioMimeType(format) });

export const storeGeneratedAudio = (audio: Blob, format = "mp3", target?: CanvasAssetTarget): Promise<StoredMedia> =>
  target ? storeCanvasMedia(typed(audio, format), target) : uploadMedia(typed(audio, format), "audio");

/** Keeps the sound of a long task until a canvas claims it. */
export const storeTaskAudio = (audio: Blob, format: string, context: RemoteTaskRunContext): Promise<StoredMedia> =>
  uploadRemoteMedia(typed(audio, format), "audio", context);
