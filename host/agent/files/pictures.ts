import { extname } from "node:path";
import { Worker } from "node:worker_threads";

export type PictureDetail = "high" | "original";
/** A picture as a model looks at it. */
export interface PictureView {
  bytes: Uint8Array;
  mimeType: string;
  width: number;
  height: number;
  /** Scaled or packed anew. */
  transformed: boolean;
}

/** Beside this module, from its source and in the build alike. */
const WORKER = new URL(`picture-worker${extname(import.meta.url)}`, import.meta.url);

/** Makes a picture small enough for a model, or gives it as it is in a form that models can read. */
export function viewPicture(bytes: Uint8Array, detail: PictureDetail = "high"): Promise<PictureView> {
  const worker = new Worker(WORKER, { workerData: { bytes, detail } });
  return new Promise((resolve, reject) => {
    const fail = () => reject(new Error("图片解码失败"));
    worker.once("message", resolve);
    worker.once("error", fail);
    worker.once("exit", fail);
  });
}
