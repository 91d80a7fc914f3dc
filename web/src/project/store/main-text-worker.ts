/*
 * Puts the main text together from parts sent by the page and stores it. Texts have to arrive
 * before the parts that name their keys; each write is answered with its revision, and with an
 * error if it failed.
 */
import { appState } from "../../lib/storage/page-database.ts";
import type { WriteRequest } from "./main-text.ts";
import { CANVAS_STORE_KEY } from "./storage-keys.ts";

type MainText = Extract<WriteRequest, { parts: unknown }>;

/** The texts of nodes and connections as they were last written; only those that change are sent again. */
const texts = new Map<number, string>();

let last: MainText | undefined;

function format({ parts, revision }: MainText): string {
  const projects = parts.map((part) => (typeof part === "string" ? part : texts.get(part))).join("");
  return `{"state":{"projects":${projects}},"version":0,"persistenceRevision":${revision}}`;
}

async function write(request: MainText): Promise<void> {
  // Cleared first, because the old parts can't be formatted once their texts are dropped. Until
  // the write succeeds, whoever asks gets nothing.
  last = undefined;
  const kept = new Set(request.parts);
  for (const key of texts.keys()) if (!kept.has(key)) texts.delete(key);
  await appState.set(CANVAS_STORE_KEY, format(request));
  last = request;
}

function giveLast(port: MessagePort): void {
  const bytes = last && new TextEncoder().encode(format(last));
  // Transfers the buffer instead of copying a large text.
  port.postMessage(bytes, bytes ? [bytes.buffer] : []);
}

addEventListener("message", ({ data }: MessageEvent<WriteRequest>) => {
  if ("texts" in data) {
    for (const [key, text] of data.texts) texts.set(key, text);
    return;
  }
  if ("answer" in data) return giveLast(data.answer);
  write(data).then(
    () => postMessage({ revision: data.revision }),
    (error: unknown) => postMessage({ revision: data.revision, error: String(error) }),
  );
});
