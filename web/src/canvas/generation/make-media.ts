/*
 * Makes a picture, film or sound with the services of a run and stores it for a node. Each maker
 * goes through the same wrapper, which keeps the run before the service is asked and does both
 * inside awaitAnswer.
 */
import { RequestError } from "../../generation/shared/errors.ts";
import { awaitAnswer } from "../../generation/tasks/awaited-answers.ts";
import type { StoredMedia } from "../../types/media.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import type { Payload } from "./payload.ts";
import { assetTargetOf, keepRun, type Run } from "./run.ts";

type Maker = (run: Run, payload: Payload, nodeId: string) => Promise<StoredMedia>;
const awaited =
  (make: Maker): Maker =>
  (run, ...input) =>
    awaitAnswer(async () => {
      // Awaited first, so when keeping the run fails, nothing is ordered.
      await keepRun(run);
      return make(run, ...input);
    });

export const makePicture = awaited(async ({ host, services, config, controller }, { prompt, images, mask }, nodeId) => {
  // Only the first picture of the answer is stored, so one is asked for whatever count the
  // settings hold.
  const one = { ...config, count: "1" };
  const { signal } = controller;
  // Reference images make it an edit, and the mask goes along only then.
  const [picture] =
    images.length > 0
      ? await services.requestEdit(one, prompt, images, mask, { signal })
      : await services.requestGeneration(one, prompt, { signal });
  if (!picture) throw new RequestError(translate("apiErrors.noImageReturned"));
  return services.storeGeneratedImage(picture.dataUrl, assetTargetOf(host, nodeId), signal);
});

export const makeFilm = awaited(async ({ host, services, config, controller }, { prompt, images }, nodeId) => {
  const { signal } = controller;
  // One signal covers both the request and the storing.
  const film = await services.requestVideoGeneration(config, prompt, images, { signal });
  return services.storeGeneratedVideo(film, assetTargetOf(host, nodeId), signal);
});

export const makeSound = awaited(async ({ host, services, config, controller }, { prompt }, nodeId) => {
  const sound = await services.requestAudioGeneration(config, prompt, { signal: controller.signal });
  return services.storeGeneratedAudio(sound, config.audioFormat, assetTargetOf(host, nodeId));
});
