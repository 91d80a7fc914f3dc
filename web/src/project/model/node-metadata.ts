import { SPEECH_SETTINGS, settingsOnNode } from "../../lib/generation-settings.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { NodeMetadata } from "../../types/canvas.ts";
import type { AssetRef, ReferenceImage, StoredMedia } from "../../types/media.ts";
import { formatProjectFileUrl } from "./project-file-url.ts";

/** A project file is found by its reference alone; a key beside it would name a blob that isn't there. */
const placeOf = ({ storageKey, assetRef }: StoredMedia): NodeMetadata => ({
  ...(storageKey && assetRef?.backend !== "project-file" && { storageKey }),
  ...(assetRef && { assetRef }),
});

export const buildImageMetadata = (media: StoredMedia): NodeMetadata => ({
  content: media.url,
  ...placeOf(media),
  status: "success",
  naturalWidth: media.width,
  naturalHeight: media.height,
  bytes: media.bytes,
  mimeType: media.mimeType,
});

export const buildVideoMetadata = (media: StoredMedia): NodeMetadata => ({
  ...buildImageMetadata(media),
  mimeType: media.mimeType || "video/mp4",
  durationMs: media.durationMs,
});

export const buildAudioMetadata = (media: StoredMedia): NodeMetadata => ({
  content: media.url,
  ...placeOf(media),
  status: "success",
  bytes: media.bytes,
  mimeType: media.mimeType || "audio/mpeg",
  durationMs: media.durationMs,
});

const assetKeyOf = (ref: AssetRef | undefined): string | undefined =>
  ref?.backend === "indexeddb" ? ref.storageKey : undefined;

/** Before the id of an asset of the library, where a result remembers what it was made from. */
export const LIBRARY_REFERENCE_PREFIX = "asset:";

/** The text by which a reference is remembered; inline data is never recorded. */
export function referenceKeyOf(
  reference: Pick<ReferenceImage, "dataUrl" | "url" | "storageKey" | "assetRef">,
): string | undefined {
  const { assetRef, storageKey, url, dataUrl } = reference;
  if (assetRef?.backend === "project-file") return formatProjectFileUrl(assetRef);
  if (assetRef?.backend === "library-file") return `${LIBRARY_REFERENCE_PREFIX}${assetRef.assetId}`;
  const inline = !dataUrl || dataUrl.startsWith("data:") ? undefined : dataUrl;
  return storageKey || assetKeyOf(assetRef) || url || inline;
}

type GenerationType = NonNullable<NodeMetadata["generationType"]>;
type GenerationSettings = Pick<NodeMetadata, "model" | "size" | "quality" | "vquality" | "background">;

/** What a result remembers of how it was made. */
export const buildGenerationMetadata = (
  generationType: GenerationType,
  settings: GenerationSettings,
  count: number,
  references: readonly ReferenceImage[],
  mask?: ReferenceImage,
): NodeMetadata => ({
  generationType,
  model: settings.model,
  size: settings.size,
  quality: settings.quality,
  vquality: settings.vquality,
  ...(settings.background && { background: settings.background }),
  count,
  references: references.map(referenceKeyOf).filter((key) => key !== undefined),
  mask: mask?.assetRef && { assetRef: mask.assetRef },
});

export const buildGenerationParams = (metadata: NodeMetadata = {}): NodeMetadata => ({
  prompt: metadata.prompt,
  generationType: metadata.generationType,
  model: metadata.model,
  size: metadata.size,
  quality: metadata.quality,
  vquality: metadata.vquality,
  background: metadata.background,
  references: metadata.references,
  mask: metadata.mask,
  providerOptions: metadata.providerOptions,
});

export const buildAudioSettingsMetadata = (config: AiConfig): NodeMetadata => ({
  model: config.model,
  ...settingsOnNode(config, SPEECH_SETTINGS),
});

/** The prompt that made a result, as it was typed. */
export const typedPromptOf = ({ prompt = "", typedPrompt }: NodeMetadata): string =>
  typedPrompt?.sent === prompt ? typedPrompt.text : prompt;
