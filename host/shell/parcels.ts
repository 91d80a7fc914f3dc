import type { IncomingMessage, ServerResponse } from "node:http";
import { finished, pipeline } from "node:stream/promises";
import { isFileName, nameParcel } from "../../bridge/transport/messages.ts";
import type { Parcel } from "../../bridge/transport/wire.ts";
import { StreamedBlob } from "./streamed-blob.ts";

/** Files and large byte arrays of one window's messages, on their way as plain HTTP bodies under names of their own. */
export interface Parcels {
  /** Keeps bytes until the page fetches them, a file as long as the page may want it again; gives the parcel's name. */
  leave(parcel: Parcel): string;
  /** Settles when the page has sent all of a byte array, or begins to send a file, which is there to be read once. */
  receive(name: string): Promise<ArrayBuffer | Blob>;
  /** The page can't send this file. */
  lose(name: string): void;
  /** Nobody reads this file any more. */
  close(name: string): void;
  /** The page has gone. */
  clear(): void;
  answer(name: string, request: IncomingMessage, response: ServerResponse): Promise<void>;
}

/** By then the message that names a file has come too, or it was lost with its connection. */
const LONGEST_WAIT = 10_000;

export function createParcels(): Parcels {
  const outgoing = new Map<string, Parcel>();
  const incoming = new Map<string, PromiseWithResolvers<ArrayBuffer | Blob>>();
  const arriving = new Map<string, IncomingMessage>();
  let left = new AbortController();

  /** Name and content may come in any order. */
  function expect(name: string) {
    const parcel = incoming.get(name) ?? Promise.withResolvers<ArrayBuffer | Blob>();
    incoming.set(name, parcel);
    return parcel;
  }

  async function takeFile(name: string, request: IncomingMessage) {
    arriving.set(name, request);
    const unnamed = setTimeout(() => incoming.has(name) && request.destroy(), LONGEST_WAIT);
    expect(name).resolve(new StreamedBlob(Number(request.headers["content-length"]), () => request));
    try {
      await finished(request, { signal: left.signal });
    } finally {
      clearTimeout(unnamed);
      arriving.delete(name);
    }
  }

  return {
    leave(parcel) {
      const name = nameParcel(parcel instanceof Blob);
      outgoing.set(name, parcel);
      return name;
    },
    async receive(name) {
      const parcel = await expect(name).promise;
      incoming.delete(name);
      return parcel;
    },
    lose: (name) => incoming.get(name)?.resolve(new StreamedBlob(0, failing)),
    close: (name) => void arriving.get(name)?.destroy(),
    clear() {
      outgoing.clear();
      incoming.clear();
      left.abort();
      left = new AbortController();
    },
    async answer(name, request, response) {
      if (request.method === "POST") {
        const bytes = isFileName(name) ? await takeFile(name, request) : await readBody(request);
        response.writeHead(204).end();
        if (bytes) expect(name).resolve(bytes);
        return;
      }
      const parcel = outgoing.get(name);
      if (!(parcel instanceof Blob)) outgoing.delete(name);
      const length = parcel instanceof Blob ? parcel.size : (parcel?.length ?? 0);
      response.writeHead(parcel ? 200 : 404, { "Content-Length": length, "Cache-Control": "no-store" });
      // When the file can't be read to its end, the connection breaks off: what came isn't taken for all of it.
      if (parcel instanceof Blob) await pipeline(parcel.stream(), response, { signal: left.signal });
      else response.end(parcel);
    },
  };
}

// biome-ignore lint/correctness/useYield: there is nothing to give
async function* failing(): AsyncGenerator<Uint8Array> {
  throw new Error("The page can't read the file any more");
}

/** Into its last place at once: joining the pieces of a film at the end would take it twice. */
async function readBody(request: IncomingMessage): Promise<ArrayBuffer> {
  const body = new Uint8Array(Number(request.headers["content-length"]));
  let length = 0;
  for await (const part of request as AsyncIterable<Buffer>) length += part.copy(body, length);
  if (length !== body.length) throw new Error("A message of the page is cut off");
  return body.buffer;
}
