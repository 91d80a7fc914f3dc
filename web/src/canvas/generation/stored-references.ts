/*
 * Turns the references of a request into texts that a result can keep, and such texts back into
 * pictures for a later edit. Reading tries project files and library entries first, then image
 * keys, and takes what is left as an address. It is all or nothing, so an edit isn't repeated with
 * fewer pictures than it had.
 */
import { useAssetLibraryStore } from "../../generation/library/asset-library-store.ts";
import { resolveLibraryAsset } from "../../generation/library/use-library-references.ts";
import { readFileAsDataUrl } from "../../generation/shared/files.ts";
import { resolveImageUrl } from "../../project/media/image-store.ts";
import { getCanvasAssetBlob } from "../../project/media/project-assets.ts";
import { LIBRARY_REFERENCE_PREFIX, referenceKeyOf } from "../../project/model/node-metadata.ts";
import { parseProjectFileUrl } from "../../project/model/project-file-url.ts";
import type { NodeMetadata } from "../../types/canvas.ts";
import type { AssetRef, ReferenceImage } from "../../types/media.ts";
import type { GenerationRequestContext } from "./reference-input.ts";

/** The texts by which a result remembers its references. */
export const storedReferenceList = (context: GenerationRequestContext): string[] =>
  [
    ...context.referenceImages,
    ...[...context.referenceVideos, ...context.referenceAudios].map((file) => ({ ...file, dataUrl: "" })),
  ]
    .flatMap((file) => referenceKeyOf(file) ?? [])
    .filter((key) => !key.startsWith("data:"));

function libraryFileOf(text: string): AssetRef | undefined {
  if (!text.startsWith(LIBRARY_REFERENCE_PREFIX)) return undefined;
  const id = text.slice(LIBRARY_REFERENCE_PREFIX.length);
  return resolveLibraryAsset(useAssetLibraryStore.getState().assets, id)?.assetRef;
}

type Found = Pick<ReferenceImage, "dataUrl" | "storageKey"> & { type?: string };

async function readStored(text: string): Promise<Found | undefined> {
  const ref = parseProjectFileUrl(text) ?? libraryFileOf(text);
  if (ref) {
    const blob = await getCanvasAssetBlob(ref);
    return blob ? { dataUrl: await readFileAsDataUrl(blob), type: blob.type } : undefined;
  }
  // The key stays beside the address here, while a project file comes back as data with its type.
  if (text.startsWith("image:")) return { dataUrl: await resolveImageUrl(text), storageKey: text };
  // Such an address may belong to a page that is closed.
  const isThere = !text.startsWith("blob:") || (await fetch(text)).ok;
  // Only a blob address is tried first; a fetch that rejects is caught by the caller.
  return isThere ? { dataUrl: text } : undefined;
}

/** The pictures that a result was made from; nothing when one of them can't be read any more. */
export async function storedEditReferences({
  generationType,
  references = [],
}: Pick<NodeMetadata, "generationType" | "references">): Promise<ReferenceImage[] | undefined> {
  // An empty list says that no pictures are needed, undefined that they can't be had.
  if (generationType !== "edit") return [];
  // Each failure becomes undefined in its own place, so one lost file doesn't reject the whole.
  const found = await Promise.all(references.map((text) => readStored(text).catch(() => undefined)));
  const files = found.flatMap((file, index) =>
    file?.dataUrl ? { id: String(index), name: `reference-${index}.png`, ...file, type: file.type || "image/png" } : [],
  );
  // With three references and two files read the answer is undefined, and so it is for an edit
  // that lists no references.
  return files.length > 0 && files.length === references.length ? files : undefined;
}
