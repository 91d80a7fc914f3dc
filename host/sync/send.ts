import { type IncomingMessage, request as requestHttp } from "node:http";
import { request as requestHttps } from "node:https";
import { pipeline } from "node:stream/promises";
import { prepareRequest } from "../network.ts";
import type { Outgoing } from "./outgoing.ts";

export interface StreamedAnswer {
  status: number;
  headers: Headers;
  body: { cancel(): Promise<void> };
  message: IncomingMessage;
}

interface Init {
  method: string;
  headers: Headers;
  signal?: AbortSignal | null;
}

/** The connection was kept from an earlier request, and the server closed it just now. */
const wasStale = (error: unknown) =>
  error instanceof Error && "code" in error && (error.code === "ECONNRESET" || error.code === "EPIPE");

/**
 * Sends with `node:http`, which waits for the line before it reads on; `fetch` takes a whole film into memory, and
 * names no length, which many servers insist on.
 */
export const sendStreaming =
  (file?: Outgoing) =>
  async (url: URL, init: Init, again = true): Promise<StreamedAnswer> => {
    await prepareRequest(url);
    const { promise, resolve, reject } = Promise.withResolvers<IncomingMessage>();
    const carries = file !== undefined && init.method === "PUT";
    const request = (url.protocol === "https:" ? requestHttps : requestHttp)(url, {
      method: init.method,
      headers: { ...Object.fromEntries(init.headers), ...(carries && { "content-length": file.bytes }) },
      ...(init.signal && { signal: init.signal }),
    });
    request.on("response", resolve).on("error", reject);
    file?.begin();
    if (carries) pipeline(file.read(), request).catch(reject);
    else request.end();
    try {
      const message = await promise;
      const headers = new Headers();
      for (const [name, value] of Object.entries(message.headers)) headers.set(name, String(value));
      const cancel = async () => void message.destroy();
      return { status: message.statusCode ?? 0, headers, body: { cancel }, message };
    } catch (error) {
      if (again && request.reusedSocket && wasStale(error)) return sendStreaming(file)(url, init, false);
      throw error;
    }
  };
