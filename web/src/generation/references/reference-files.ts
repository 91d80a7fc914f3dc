import { imageToDataUrl } from "../../project/media/image-store.ts";
import type { ReferenceImage } from "../../types/media.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { RequestError } from "../shared/errors.ts";
import { dataUrlToFile, dataUrlType } from "../shared/files.ts";

/** A reference that an adapter was handed as a mere text, as the record that the requests work with. */
export const adapterReference = (dataUrl: string, index: number): ReferenceImage => ({
  id: `adapter-reference-${index}`,
  name: `reference-${index + 1}`,
  type: dataUrlType(dataUrl) || "image/png",
  dataUrl,
});

/** Reads a reference before anything is sent, so that a lost picture costs nothing. */
export async function readReferenceImage(
  reference: Pick<ReferenceImage, "dataUrl" | "storageKey" | "url">,
  signal?: AbortSignal,
): Promise<string> {
  const dataUrl = await imageToDataUrl(reference, { signal });
  if (!dataUrl) throw new RequestError(translate("apiErrors.referenceImageReadFailed"));
  return dataUrl;
}

/** The reference as the file that a form sends. */
export async function referenceFile(reference: ReferenceImage, signal?: AbortSignal): Promise<File> {
  const { name, type } = reference;
  return dataUrlToFile({ dataUrl: await readReferenceImage(reference, signal), type, name });
}
