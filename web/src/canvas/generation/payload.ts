import { prepareAutodlMedia } from "../../generation/adapters/autodl/references.ts";
import { validateAutodlRequest } from "../../generation/adapters/autodl/request.ts";
import { prepareFalRequest } from "../../generation/adapters/fal/prepare.ts";
import { getMediaAdapter } from "../../generation/adapters/registry.ts";
import { usesPlan } from "../../generation/config/model-config.ts";
import { getModelName } from "../../generation/config/model-refs.ts";
import { compressReferenceImages } from "../../generation/references/compress-references.ts";
import { unknownReferences } from "../../generation/shared/errors.ts";
import { readFileAsDataUrl } from "../../generation/shared/files.ts";
import { chooseManagedModel } from "../../generation/sources/managed-catalog.ts";
import { resolveAutodlWorkflow } from "../../generation/tasks/autodl-workflow.ts";
import type { PreparedRequest } from "../../generation/tasks/start.ts";
import { imageToDataUrl } from "../../project/media/image-store.ts";
import { livingUrl } from "../../project/media/object-urls.ts";
import { getCanvasAssetBlob, keptRef, resolveCanvasAssetUrl } from "../../project/media/project-assets.ts";
import { fetchImageBlob } from "../../project/media/remote-download.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { GenerationMode, NodeMetadata, ProviderOptions } from "../../types/canvas.ts";
import type { AssetRef, ReferenceImage } from "../../types/media.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { uprightImage } from "../images/image-work.ts";
import { isFalMediaConfig } from "../node-settings/fal-config.ts";
import { needsStrictReferences } from "./node-request.ts";
import type { GenerationRequestContext } from "./reference-input.ts";
import { missingReference } from "./reference-list.ts";
import type { Run } from "./run.ts";

/** What goes out, read and checked before the canvas changes. */
export interface Payload {
  prompt: string;
  /** The references as they are kept, for the record of the result. */
  context: GenerationRequestContext;
  images: readonly ReferenceImage[];
  /** Which part of the first picture may change. */
  mask?: ReferenceImage;
  /** The whole request, for services that have it made in advance. */
  prepared?: PreparedRequest;
}

interface Kept {
  storageKey?: string;
  assetRef?: AssetRef;
}

/** Addresses of stored media die with the page that made them: what is sent gets one that works now. */
async function renewAddresses(context: GenerationRequestContext): Promise<GenerationRequestContext> {
  const renew = <T extends Kept & { name: string; url: string }>(media: readonly T[]) =>
    Promise.all(
      media.map(async (file) => {
        const ref = keptRef(file);
        const url = ref ? await resolveCanvasAssetUrl(ref, livingUrl(file.url)) : file.url;
        if (!url) throw missingReference(file.name);
        return { ...file, url };
      }),
    );
  const [referenceImages, referenceVideos, referenceAudios] = await Promise.all([
    Promise.all(
      context.referenceImages.map(async (file) => ({
        ...file,
        dataUrl: await resolveCanvasAssetUrl(keptRef(file), file.dataUrl),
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

/** A mask fits to a picture as it is seen; a service looks at the pixels as they lie in the file. */
async function readUpright(file: ReferenceImage, signal: AbortSignal): Promise<ReferenceImage> {
  if (!file.dataUrl) throw missingReference(file.name);
  const original = await fetchImageBlob(file.dataUrl, { signal });
  const picture = await uprightImage(original);
  const name =
    picture.type === original.type
      ? file.name
      : `${file.name.replace(/\.[^.]*$/, "")}.${picture.type.slice("image/".length)}`;
  return { ...file, name, type: picture.type, dataUrl: await readFileAsDataUrl(picture) };
}

type KeptMask = NonNullable<NodeMetadata["mask"]>;

async function readMask({ assetRef }: KeptMask): Promise<ReferenceImage> {
  const file = await getCanvasAssetBlob(assetRef);
  if (!file) throw new Error(translate("canvas.projectPage.referenceMissing"));
  return { id: "mask", name: "mask.png", type: "image/png", dataUrl: await readFileAsDataUrl(file), assetRef };
}

/** Some services would make the whole picture anew. */
export function assertTakesMask(config: AiConfig): void {
  if (isFalMediaConfig(config)) throw new Error("fal_mask_unsupported");
  const isLongOnPlan =
    usesPlan(config, "image") && chooseManagedModel(config, "image", config.model)?.execution === "remote_task";
  if (isLongOnPlan) throw new Error(translate("apiErrors.maskModelUnsupported"));
}

/** Everybody else would leave the films out: the result had nothing to do with them, and was paid for all the same. */
function assertTakesFilms(config: AiConfig, mode: GenerationMode): void {
  const isPlanFilm = mode === "video" && usesPlan(config, mode);
  if (mode === "audio" || isPlanFilm || needsStrictReferences(config, mode)) return;
  throw unknownReferences(getModelName(config.model));
}

/**
 * They leave out the sounds of a film too, and some all pictures but the first. That is only told: a shot with a sound is
 * to get its film from any model.
 */
export function tellLeftOut({ host, config, plan }: Run, { context, prepared }: Payload): void {
  if (prepared || usesPlan(config, "video")) return;
  if (context.referenceAudios.length > 0) host.notify("warning", host.t("canvas.projectPage.audioNotSent"));
  const adapter = plan.mode === "remote_task" ? getMediaAdapter(plan.adapterId) : undefined;
  const isOneSent = adapter?.execution === "remote_task" && adapter.takesOneImage;
  if (isOneSent && context.referenceImages.length > 1) {
    host.notify("warning", host.t("canvas.projectPage.firstImageSent"));
  }
}

export interface PayloadOptions {
  config: AiConfig;
  mode: GenerationMode;
  mask?: KeptMask;
  providerOptions?: ProviderOptions;
  signal: AbortSignal;
}

export async function preparePayload(
  context: GenerationRequestContext,
  { config, mode, mask, providerOptions, signal }: PayloadOptions,
): Promise<Payload> {
  const prompt = context.prompt.trim();
  if (mask) assertTakesMask(config);
  if (context.referenceVideos.length > 0) assertTakesFilms(config, mode);
  const request = { ...(await renewAddresses(context)), prompt };
  if (mask) {
    const images = await Promise.all(request.referenceImages.map((file) => readUpright(file, signal)));
    return { prompt, context, images, mask: await readMask(mask) };
  }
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
  // Those for pictures and films are drawn anew on their way.
  if (mode !== "text") return { prompt, context, images };
  const urls = images.map(({ dataUrl = "" }) => dataUrl);
  const seen = await compressReferenceImages(config, urls, { signal, onlyUnseen: true });
  return { prompt, context, images: images.map((file, i) => ({ ...file, dataUrl: seen[i] ?? "" })) };
}
