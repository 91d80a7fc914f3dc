import { once } from "node:events";
import { createServer, type IncomingMessage, request as pass } from "node:http";
import type { AddressInfo } from "node:net";
import { pipeline } from "node:stream/promises";

export interface RelayedRequest {
  method: string;
  path: string;
  /** The server has done what was asked, and nobody knows it yet. */
  isAnswered: boolean;
}

export type Relay = Awaited<ReturnType<typeof startRelay>>;

/** Stands before a web server, sees each request twice, and may hold or cut it. */
export async function startRelay(server: string) {
  const asked: string[] = [];
  let watch: (request: RelayedRequest) => unknown = () => undefined;

  const relay = createServer(async (request, response) => {
    const { method = "", url: path = "", headers } = request;
    const { expect: _, ...rest } = headers;
    try {
      asked.push(`${method} ${path}`);
      await watch({ method, path, isAnswered: false });
      const passed = pass(new URL(path, server), { method, headers: rest });
      const answered = once(passed, "response") as Promise<[IncomingMessage]>;
      await Promise.all([pipeline(request, passed), answered]);
      const [answer] = await answered;
      await watch({ method, path, isAnswered: true });
      response.writeHead(answer.statusCode ?? 502, answer.headers);
      await pipeline(answer, response);
    } catch {
      request.destroy();
      response.destroy();
    }
  }).listen(0, "127.0.0.1");
  await once(relay, "listening");

  return {
    url: `http://127.0.0.1:${(relay.address() as AddressInfo).port}/`,
    /** Every request, like "GET /folder/file". */
    asked,
    /** Is asked about each request before it goes on; what it throws cuts the connection. */
    watch(next: typeof watch): void {
      watch = next;
    },
    stop(): void {
      relay.closeAllConnections();
      relay.close();
    },
  };
}
