/*
 * Loads a film into a video element outside the page, moves it to the chosen time and draws that
 * frame onto a canvas for the PNG. The element stays in `loading` until the work ends or fails.
 */
import { loading } from "../../../project/media/media-meta.ts";

export type FrameChoice = "first" | "last" | "current";

/**
 * Whichever event comes first settles the promise, and the abort then removes both listeners.
 */
function mediaEvent(video: HTMLVideoElement, name: "loadedmetadata" | "loadeddata" | "seeked"): Promise<void> {
  const listening = new AbortController();
  const { signal } = listening;
  return new Promise<void>((resolve, reject) => {
    video.addEventListener(name, () => resolve(), { signal });
    video.addEventListener("error", () => reject(new Error("Failed to read video frame")), { signal });
  }).finally(() => listening.abort());
}

/** Draws one frame of a film into a PNG. */
export async function captureVideoFrame(url: string, which: FrameChoice, currentTime: number): Promise<Blob> {
  const video = document.createElement("video");
  // Set before `src`, since a picture from another origin without CORS would make `toBlob` throw.
  video.crossOrigin = "anonymous";
  video.muted = true;
  video.playsInline = true;
  video.preload = "auto";
  loading.add(video);
  try {
    // Listening starts before the load, so the event can't be missed.
    const hasMetadata = mediaEvent(video, "loadedmetadata");
    video.src = url;
    video.load();
    await hasMetadata;
    // A film of 10 seconds gives 9.999, and a `currentTime` of 12 is held to that.
    const last = Math.max(0, video.duration - 0.001);
    const time = { first: 0, last, current: Math.min(currentTime, last) }[which];
    // A fresh video already stands at 0 and needs only its first frame decoded.
    if (time !== 0) {
      const hasSought = mediaEvent(video, "seeked");
      video.currentTime = time;
      await hasSought;
    } else if (video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) await mediaEvent(video, "loadeddata");
    const surface = document.createElement("canvas");
    surface.width = video.videoWidth;
    surface.height = video.videoHeight;
    surface.getContext("2d")?.drawImage(video, 0, 0);
    const blob = await new Promise<Blob | null>((resolve) => surface.toBlob(resolve, "image/png"));
    if (!blob) throw new Error("Failed to capture video frame");
    return blob;
  } finally {
    loading.delete(video);
    video.removeAttribute("src");
    video.load();
  }
}
