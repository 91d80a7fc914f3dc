import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { playCloud } from "../../tests/stand-ins/cloud.ts";
import type { StandInReply } from "../../tests/stand-ins/contract.ts";
import { openai } from "../../tests/stand-ins/openai.ts";
import { createFakeShell } from "../shell/fake.ts";
import { createCloudClient } from "./client.ts";
import { createSessionStore } from "./session-store.ts";

export const ORIGIN = "https://cloud.test";

/** A cloud without a network, for tests that play its clock. */
export function startPlayedCloud() {
  const { play, service } = playCloud();
  const seen: { route: string; headers: Headers; body: unknown }[] = [];
  /** What a route answers next, or waits for. */
  const next = new Map<string, StandInReply | Promise<StandInReply>>();

  const fetch = async (input: unknown, init: RequestInit = {}): Promise<Response> => {
    const { pathname: path, searchParams, origin } = new URL(String(input));
    const method = init.method ?? "GET";
    const headers = new Headers(init.headers);
    const isJson = headers.get("content-type")?.includes("json");
    const body = isJson ? JSON.parse(String(init.body)) : init.body;
    const route = `${method} ${path}`;
    // Recorded before the answer is known, so requests that get lost or are still waiting count
    // too.
    seen.push({ route, headers, body });
    const key = headers.get("authorization")?.replace("Bearer ", "") ?? "";
    const request = { method, path, query: Object.fromEntries(searchParams), headers: {}, key, body };
    const planned = next.get(route);
    // A plan serves one request. It is removed before it is awaited, so a second request to the
    // same route isn't held by the first one's promise.
    next.delete(route);
    const reply = (await planned) ?? service(request, origin) ?? openai(request, origin) ?? { status: 404 };
    if (reply.lost === "silent") {
      // Stays open until the caller's signal aborts, then rejects with its reason, as fetch does;
      // without a signal it never settles.
      await new Promise((_, reject) => init.signal?.addEventListener("abort", () => reject(init.signal?.reason)));
    }
    // The other kind of loss fails at once with a TypeError, as fetch does when the network is
    // down.
    if (reply.lost) throw new TypeError("fetch failed");
    const { status = 200, headers: answered = {}, body: content = "" } = reply;
    if (Buffer.isBuffer(content)) return new Response(new Uint8Array(content), { status, headers: answered });
    return Response.json(content, { status, headers: answered });
  };

  const folder = mkdtempSync(join(tmpdir(), "cloud-"));
  const path = join(folder, "session.json");
  const { secrets } = createFakeShell();
  const store = createSessionStore(path, secrets);
  return {
    play,
    service,
    next,
    seen,
    // Routes are written as method and path without the query, such as "GET
    // /v1/app/release-policy".
    count: (route: string) => seen.filter((request) => request.route === route).length,
    fetch: fetch as typeof globalThis.fetch,
    folder,
    path,
    store,
    /** The program, each time it starts. */
    createClient: (now?: () => number) =>
      createCloudClient({
        origin: ORIGIN,
        fetch: fetch as typeof globalThis.fetch,
        store: createSessionStore(path, secrets),
        ...(now ? { now } : {}),
      }),
    /** As an earlier sign-in has left it. */
    signedIn: () => store.change(() => ({ refreshToken: "refresh.device.0", deviceId: "device" })),
  };
}
