import { appState } from "../../lib/storage/page-database.ts";
import type { WriteRequest } from "./main-text.ts";
import { CANVAS_STORE_KEY } from "./storage-keys.ts";

/** The texts of the projects as they were last written; only those that change are sent again. */
const texts = new Map<number, string>();

async function write({ order, revision }: Extract<WriteRequest, { order: unknown }>): Promise<void> {
  for (const key of texts.keys()) if (!order.includes(key)) texts.delete(key);
  const projects = order.map((key) => texts.get(key)).join(",");
  const text = `{"state":{"projects":[${projects}]},"version":0,"persistenceRevision":${revision}}`;
  await appState.set(CANVAS_STORE_KEY, text);
}

addEventListener("message", ({ data }: MessageEvent<WriteRequest>) => {
  if ("text" in data) {
    texts.set(data.key, data.text);
    return;
  }
  write(data).then(
    () => postMessage({ revision: data.revision }),
    (error: unknown) => postMessage({ revision: data.revision, error: String(error) }),
  );
});
