/*
 * Gathers in one object the calls that ask for pictures, texts, films and sound, those that store
 * the results, and the lookup of library assets. Code that generates can be handed this object or
 * another one of the same type, as the test canvas does.
 */
import { requestAudioGeneration } from "../../generation/entry/request-audio.ts";
import { requestEdit, requestGeneration } from "../../generation/entry/request-images.ts";
import { requestImageQuestion } from "../../generation/entry/request-text.ts";
import { requestVideoGeneration } from "../../generation/entry/request-video.ts";
import { storeGeneratedAudio, storeGeneratedImage, storeGeneratedVideo } from "../../generation/entry/store-results.ts";
import { useAssetLibraryStore } from "../../generation/library/asset-library-store.ts";
import { type LibraryAssetResolver, resolveLibraryAsset } from "../../generation/library/use-library-references.ts";
import { retryNodeRemoteTask, startRemoteGeneration } from "../../generation/tasks/remote-tasks.ts";

/**
 * Reads the store at each call, so an asset that was added later is found too.
 */
const resolveAsset: LibraryAssetResolver = (id) => resolveLibraryAsset(useAssetLibraryStore.getState().assets, id);

/** Whom a generation asks, and who keeps what it gets. */
export const generationServices = {
  requestGeneration,
  requestEdit,
  requestImageQuestion,
  requestVideoGeneration,
  requestAudioGeneration,
  startRemoteGeneration,
  retryNodeRemoteTask,
  storeGeneratedImage,
  storeGeneratedVideo,
  storeGeneratedAudio,
  resolveAsset,
};
/**
 * Taken from the object itself, so an entry added above is at once required of other
 * implementations.
 */
export type GenerationServices = typeof generationServices;
