import { prepareAutodlMedia } from "../../generation/adapters/autodl/references.ts";
import { validateAutodlRequest } from "../../generation/adapters/autodl/request.ts";
import { prepareFalRequest } from "../../generation/adapters/fal/prepare.ts";
import { resolveAutodlWorkflow } from "../../generation/tasks/autodl-workflow.ts";
import type { PreparedRequest } from "../../generation/tasks/start.ts";
import { imageToDataUrl } from "../../project/media/image-store.ts";
import { resolveCanvasAssetUrl } from "../../project/media/project-assets.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { GenerationMode, ProviderOptions } from "../../types/canvas.ts";
import type { AssetRef, ReferenceImage } from "../../types/media.ts";
import { isFalMediaConfig } from "../node-settings/fal-config.ts";
import type { GenerationRequestContext } from "./reference-input.ts";
import { missingReference } from "./reference-list.ts";

/** What goes out, read and checked before the canvas changes. */
export interface Payload {
  prompt: string;
  /** The references as they are kept, for the record of the result. */
  context: GenerationRequestContext;
  images: readonly ReferenceImage[];
  /** The whole request, for services that have it made in advance. */
  prepared?: PreparedRequest;
}

interface Kept {
  storageKey?: string;
  assetRef?: AssetRef;
}
const refOf = ({ assetRef, storageKey }: Kept): AssetRef | undefined =>
  assetRef ?? (storageKey ? { backend: "indexeddb", storageKey } : undefined);

/** Addresses of stored media die with the page that made them: what is sent gets one that works now. */
async function renewAddresses(context: GenerationRequestContext): Promise<GenerationRequestContext> {
  const renew = <T extends Kept & { name: string; url: string }>(media: readonly T[]) =>
    Promise.all(
      media.map(async (file) => {
        const url = await resolveCanvasAssetUrl(refOf(file), file.url);
        if (!url) throw missingReference(file.name);
        return { ...file, url };
      }),
    );
  const [referenceImages, referenceVideos, referenceAudios] = await Promise.all([
    Promise.all(
      context.referenceImages.map(async (file) => ({
        ...file,
        dataUrl: await resolveCanvasAssetUrl(refOf(file), file.dataUrl),
      })),
    ),
    renew(context.referenceVideos),
    renew(context.referenceAudios),
  ]);
  return { ...context, referenceImages, referenceVideos, referenceAudios };
}

async function readPicture(file: ReferenceImage, signal: AbortSignal): Promise<ReferenceImage> {
  const dataUrl = await imageToDataUrl(file, { signal }).catch((error: unknown) => {
    // An address that leads nowhere, or that pages may not read: the user is told which picture it is.
    if (signal.aborted || !(error instanceof TypeError)) throw error;
    return "";
  });
  if (!dataUrl) throw missingReference(file.name);
  return { ...file, dataUrl };
}

export interface PayloadOptions {
  config: AiConfig;
  mode: GenerationMode;
  providerOptions?: ProviderOptions;
  signal: AbortSignal;
}

export async function preparePayload(
  context: GenerationRequestContext,
  { config, mode, providerOptions, signal }: PayloadOptions,
): Promise<Payload> {
  const prompt = context.prompt.trim();
  const request = { ...(await renewAddresses(context)), prompt };
  if (mode === "video" && resolveAutodlWorkflow(config)) {
    const prepared = await prepareAutodlMedia(config, request, signal);
    validateAutodlRequest({ ...prepared, channelId: "" });
    return { prompt, context, images: request.referenceImages, prepared };
  }
  if (isFalMediaConfig(config)) {
    const prepared = await prepareFalRequest(config, request, providerOptions, signal);
    return { prompt, context, images: request.referenceImages, prepared };
  }
  const images = await Promise.all(request.referenceImages.map((file) => readPicture(file, signal)));
  return { prompt, context, images };
}
