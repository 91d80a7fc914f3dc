import { deleteStoredImages } from "../../project/media/image-store.ts";
import { deleteStoredMediaFiles } from "../../project/media/media-store.ts";

/** Deletes blobs of the page's database, and answers with the keys of those that are still there. */
export async function deleteStoredMedia(storageKeys: readonly string[]): Promise<string[]> {
  const failed = storageKeys.map(async (key) => {
    try {
      await (key.startsWith("image:") ? deleteStoredImages : deleteStoredMediaFiles)([key]);
      return [];
    } catch (error) {
      console.error(`[stored-media] delete failed for ${key}:`, error);
      return [key];
    }
  });
  return (await Promise.all(failed)).flat();
}
