import { responseBlob } from "#lib/response-blob.ts";
import type { FrameToPage } from "./frames.ts";
import { isFileName } from "./messages.ts";

/** An answer of the host, and where its parcels are. */
export interface Answer {
  frame: ArrayBuffer;
  call: number;
  names: string[];
  /** The address below which they are. */
  base: string;
}

/** Gives the page a whole answer. When a part of it can't be had, only its call fails. */
export async function deliver({ frame, call, names, base }: Answer, page: MessagePort): Promise<void> {
  try {
    const fetchParcel = (name: string) => (isFileName(name) ? fetchFile : fetchBytes)(`${base}/${name}`);
    const parcels = await Promise.all(names.map(fetchParcel));
    const memory = parcels.filter((parcel) => parcel instanceof ArrayBuffer);
    page.postMessage({ frame, parcels } satisfies FrameToPage, [frame, ...memory]);
  } catch {
    page.postMessage(call);
  }
}

/**
 * The same for an answer with files, which the browser keeps by itself: until each thread that has seen them collects
 * its memory, or ends. So this one is made for them, and the courier, which lives on, never holds them. It runs the
 * courier's script.
 */
export function deliverFiles(answer: Answer, page: MessagePort): void {
  const { port1, port2 } = new MessageChannel();
  page.postMessage(null, [port2]);
  new Worker(location.href).postMessage(answer, [port1, answer.frame]);
}

/** Fails when the host breaks off: there is no half of a file. */
const fetchFile = (address: string): Promise<Blob> =>
  responseBlob(async () => {
    const response = await fetch(address);
    if (!response.ok) throw new Error(`${response.status}`);
    return response;
  });

/** `fetch` takes twice as long for large answers. */
function fetchBytes(address: string): Promise<ArrayBuffer> {
  return new Promise((resolve, reject) => {
    const request = new XMLHttpRequest();
    request.open("GET", address);
    request.responseType = "arraybuffer";
    request.onload = () => (request.status === 200 ? resolve(request.response) : reject(request.status));
    request.onerror = reject;
    request.send();
  });
}
