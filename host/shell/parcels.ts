import type { IncomingMessage, ServerResponse } from "node:http";

/** Large byte arrays of one window's messages, on their way as plain HTTP bodies under names of their own. */
export interface Parcels {
  /** Keeps bytes until the page fetches them; gives their name. */
  leave(bytes: Uint8Array): string;
  /** Settles when the page has sent all of them. */
  receive(name: string): Promise<ArrayBuffer>;
  /** The page has gone. */
  clear(): void;
  answer(name: string, request: IncomingMessage, response: ServerResponse): Promise<void>;
}

export function createParcels(): Parcels {
  const outgoing = new Map<string, Uint8Array>();
  const incoming = new Map<string, PromiseWithResolvers<ArrayBuffer>>();

  /** Name and bytes may come in any order. */
  function expect(name: string) {
    const parcel = incoming.get(name) ?? Promise.withResolvers<ArrayBuffer>();
    incoming.set(name, parcel);
    return parcel;
  }

  return {
    leave(bytes) {
      const name = crypto.randomUUID();
      outgoing.set(name, bytes);
      return name;
    },
    async receive(name) {
      const bytes = await expect(name).promise;
      incoming.delete(name);
      return bytes;
    },
    clear() {
      outgoing.clear();
      incoming.clear();
    },
    async answer(name, request, response) {
      if (request.method === "POST") {
        const bytes = await readBody(request);
        response.writeHead(204).end();
        return expect(name).resolve(bytes);
      }
      const bytes = outgoing.get(name);
      outgoing.delete(name);
      response.writeHead(bytes ? 200 : 404, { "Content-Length": bytes?.length ?? 0 }).end(bytes);
    },
  };
}

/** Into its last place at once: joining the pieces of a film at the end would take it twice. */
async function readBody(request: IncomingMessage): Promise<ArrayBuffer> {
  const body = new Uint8Array(Number(request.headers["content-length"]));
  let length = 0;
  for await (const part of request as AsyncIterable<Buffer>) length += part.copy(body, length);
  if (length !== body.length) throw new Error("A message of the page is cut off");
  return body.buffer;
}
