/*
 * Turns the references of a node into the context that the AutoDL adapter validates and submits.
 * prepareAutodlMedia resolves the configuration, has bindAutodlReferences check number and
 * declared types, and only then reads the media. Files are read in the order in which they were
 * bound, because fillSlots assigns them by position again when the request is built.
 */
import { getImageBlob } from "../../../project/media/image-store.ts";
import { getMediaBlob } from "../../../project/media/media-store.ts";
import { getCanvasAssetBlob } from "../../../project/media/project-assets.ts";
import type { AiConfig } from "../../../types/ai-config.ts";
import type { ReferenceImage, ReferenceMedia } from "../../../types/media.ts";
import { resolveModelConfig } from "../../config/model-config.ts";
import { isMadeOfLines } from "../../references/draw-lines.ts";
import { encodeReferenceImage } from "../../references/encode-reference.ts";
import { readFileAsDataUrl } from "../../shared/files.ts";
import type { AdapterContext } from "../contract.ts";
import { fillSlots, MEDIA_KINDS, type MediaKind, refuse, slotLabel, workflowOf } from "./request.ts";

export interface AutodlReferences {
  prompt: string;
  referenceImages?: readonly ReferenceImage[];
  referenceAudios?: readonly ReferenceMedia[];
  referenceVideos?: readonly ReferenceMedia[];
}

/** Which input of a workflow a reference becomes, and what the prompt calls it. */
export interface AutodlBinding {
  sourceId: string;
  kind: MediaKind;
  field: string;
  label: string;
}

export function bindAutodlReferences(
  workflowId: string,
  { prompt, referenceImages = [], referenceAudios = [], referenceVideos = [] }: AutodlReferences,
): { prompt: string; bindings: AutodlBinding[]; promptUsed: boolean } {
  const workflow = workflowOf(workflowId);
  const given = { image: referenceImages, audio: referenceAudios, video: referenceVideos };
  const bindings = MEDIA_KINDS.flatMap((kind) =>
    fillSlots<ReferenceImage | ReferenceMedia>(workflow, kind, given[kind]).map(({ slot, reference }, index) => {
      // A reference without a declared type passes here; once it is read, assertMedia checks the
      // type in its data address.
      const { id: sourceId, name, type } = reference;
      // Drawings made of lines become pixels on their way.
      if (type && !slot.acceptTypes.includes(type) && !isMadeOfLines({ type })) {
        throw refuse("autodlGeneration.invalidMedia", { name, types: slot.acceptTypes.join(", ") });
      }
      return { sourceId, kind, field: slot.field, label: slotLabel(slot, index) };
    }),
  );
  // The prompt is returned unchanged even when the workflow has no rule for one; promptUsed tells
  // the caller which case it is.
  return { prompt, bindings, promptUsed: workflow.prompt !== undefined };
}

type AnyReference = ReferenceMedia & { dataUrl?: string };

async function storedBlob({ assetRef, storageKey }: AnyReference, kind: MediaKind): Promise<Blob | undefined> {
  // An asset kept in IndexedDB is read by its storageKey like any other stored medium; other
  // backends are read through the asset reference.
  const isFile = assetRef && assetRef.backend !== "indexeddb";
  const name = isFile ? assetRef.assetId : storageKey;
  // Undefined means that nothing was ever stored, and the caller may use the address. A name whose
  // content is gone is an error instead, so a lost file is not silently replaced.
  if (!name) return undefined;
  const read = kind === "image" ? getImageBlob : getMediaBlob;
  const blob = await (isFile ? getCanvasAssetBlob(assetRef) : read(name));
  if (!blob) throw refuse("autodlGeneration.missingReference", { name });
  return blob;
}

async function fetchLocal(url: string, signal?: AbortSignal): Promise<Blob> {
  // Only blob: addresses are fetched here. A failed fetch becomes undefined, so that it ends in
  // the same refusal as any other address.
  const response = url.startsWith("blob:") ? await fetch(url, { signal }).catch(() => undefined) : undefined;
  // The catch above swallows an abort as well, so it has to be raised before the missing response
  // is taken for a read failure.
  signal?.throwIfAborted();
  if (!response?.ok) throw refuse("autodlGeneration.mediaReadFailed");
  return response.blob();
}

/** The service fetches what has an address; everything else is sent to it. */
async function readReference(reference: AnyReference, kind: MediaKind, signal?: AbortSignal): Promise<string> {
  signal?.throwIfAborted();
  const stored = await storedBlob(reference, kind);
  // Reading from the stores takes no signal, so an abort during it is noticed here.
  signal?.throwIfAborted();
  // An empty dataUrl counts as absent and gives way to url.
  const address = reference.dataUrl || reference.url || "";
  // A stored copy wins over the address. Without one, http, https and data addresses go out as
  // they are.
  if (!stored && /^(?:https?|data):/i.test(address)) return address;
  const file = stored ?? (await fetchLocal(address, signal));
  const blob = isMadeOfLines(file) ? await encodeReferenceImage(file) : file;
  // A blob without a type would give a data address whose type assertMedia cannot match, so the
  // declared type is put on it first.
  const dataUrl = await readFileAsDataUrl(blob.type ? blob : new Blob([blob], { type: reference.type }));
  signal?.throwIfAborted();
  return dataUrl;
}

/** The references of a node as its workflow takes them, read before anything is recorded or sent. */
export async function prepareAutodlMedia(
  config: AiConfig,
  references: AutodlReferences,
  signal?: AbortSignal,
): Promise<Omit<AdapterContext, "channelId">> {
  const resolved = resolveModelConfig(config);
  // Binding comes before reading: a surplus, missing or wrongly typed reference is refused before
  // any file is opened.
  const { prompt, bindings } = bindAutodlReferences(resolved.model, references);
  if (bindings.length > 0) {
    const parts = bindings.map(({ field, label, sourceId }) => `${field} ← ${label} (${sourceId})`);
    console.info(`[autodl] prepare ${resolved.model}: ${parts.join(", ")}`);
  }
  const { referenceImages = [], referenceAudios = [], referenceVideos = [] } = references;
  const readAll = (given: readonly AnyReference[], kind: MediaKind) =>
    Promise.all(given.map((reference) => readReference(reference, kind, signal)));
  // Promise.all keeps the order of its input whichever file is read first, and that order decides
  // the slots.
  const [images, audios, videos] = await Promise.all([
    readAll(referenceImages as readonly AnyReference[], "image"),
    readAll(referenceAudios, "audio"),
    readAll(referenceVideos, "video"),
  ]);
  const params = { seconds: resolved.videoSeconds, resolution: resolved.vquality };
  return { config: resolved, prompt, images, audios, videos, params, signal };
}
