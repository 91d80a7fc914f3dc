/*
 * Implements WebdavLines on top of the desktop bridge. Short questions go through the agent's
 * fetch, while uploads and downloads share sync.transfer by way of move. The client deals in blobs
 * and the bridge in bytes, so page content is converted on both ways. Refusals and failures are
 * returned as replies, and the client decides what to throw.
 */
import type { FileSource } from "../../lib/desktop/sync.ts";
import type { LumavaneBridge } from "../../lib/desktop/types.ts";
import { fetchThroughHost } from "../../project/media/host-fetch.ts";
import { blobOf, bytesOf } from "./bytes.ts";
import { bytesIn, LINE_LIMIT_MS, type LocalSource, type MoveReply, type WebdavLines } from "./lines.ts";

interface Bridge {
  agent: Pick<LumavaneBridge["agent"], "fetch" | "abortFetch">;
  sync: LumavaneBridge["sync"];
}

async function sourceOf(source: LocalSource): Promise<FileSource> {
  if (source.kind !== "page") return source;
  return { kind: "page", bytes: await bytesOf(source.blob) };
}

/** Through the host: hardly any server lets a page in. */
export function hostLines({ agent, sync }: Bridge, limitMs = LINE_LIMIT_MS): WebdavLines {
  const move = async (request: Parameters<typeof sync.transfer>[0]): Promise<MoveReply> => {
    // The connection to the host itself may break.
    const lost = (error: unknown): MoveReply => ({ state: "failed", reason: "connection", message: String(error) });
    const reply = await sync.transfer(request).catch(lost);
    // Only a done reply is unpacked; refusals and failures go on as they are.
    if (reply.state !== "done") return reply;
    const { content, ...done } = reply;
    return content ? { ...done, content: await blobOf(content as Uint8Array<ArrayBuffer>) } : done;
  };
  return {
    async ask(method, { url, headers }) {
      // Counts for the whole request, and no arriving byte prolongs it.
      const limit = AbortSignal.timeout(limitMs);
      try {
        // The tag of a packed answer is another one.
        const request = { url, method, headers: { ...headers, "Accept-Encoding": "identity" } };
        const { status, body, headers: answered } = await fetchThroughHost(agent, request, limit);
        return {
          state: "answered",
          status,
          detail: body,
          etag: answered.etag ?? "",
          ...bytesIn(answered["content-length"]),
        };
      } catch (error) {
        // A timeout and a broken connection both land here; only the signal tells them apart.
        return { state: "failed", reason: limit.aborted ? "silent" : "connection", message: String(error) };
      }
    },
    send: async (request, source) => move({ ...request, source: await sourceOf(source) }),
    fetch: (request, target, expected) => move({ ...request, target, expected }),
  };
}
