/*
 * Reads a manifest on the page if it is small and in a worker of its own if it is large, with the
 * same result.
 */
import type { WebdavDomain } from "../../ui/shared/settings-tables.ts";
import { joiner, type Piece } from "./pieces.ts";
import { type ManifestRequest, type ReadManifest, readArrival } from "./read-arrival.ts";

/** Sooner read than a worker is started. */
const SMALL = 2 ** 17;

/** In a worker, which hands a large manifest over bit by bit. */
function readInWorker(request: ManifestRequest): Promise<ReadManifest> {
  const worker = new Worker(new URL("./manifest-worker.ts", import.meta.url), { type: "module", name: "manifest" });
  const { add, value } = joiner();
  return new Promise<ReadManifest>((resolve, reject) => {
    // Pieces must be added in the order they were posted, as one may open the container that the
    // next ones fill. Null completes the value.
    worker.onmessage = ({ data }: MessageEvent<Piece | null>) => (data ? add(data) : resolve(value() as ReadManifest));
    worker.onerror = (event) => reject(new Error(event.message || "The manifest could not be read"));
    worker.postMessage(request);
  }).finally(() => worker.terminate());
}

export async function readManifest(content: Blob, domain: WebdavDomain): Promise<ReadManifest> {
  // Up to 131,072 bytes, or where there are no workers, the page reads it itself.
  if (globalThis.Worker && content.size > SMALL) return readInWorker({ content, domain });
  return readArrival(await content.text(), domain);
}
