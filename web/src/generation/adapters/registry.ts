/*
 * Keeps the one table from adapter ID to adapter, filled when this module is first imported. A
 * list is checked completely before it replaces the table, so a faulty one throws during the
 * import and leaves no half-filled table behind. Everything else finds its adapter through
 * `getMediaAdapter`.
 */
import { autodlVideo } from "./autodl/adapter.ts";
import type { MediaAdapter } from "./contract.ts";
import { falImage, falVideo } from "./fal/adapters.ts";
import { geminiImage, geminiSpeech } from "./gemini.ts";
import { geminiVideo } from "./gemini-video.ts";
import { hiapiAdapters } from "./hiapi/adapters.ts";
import { managedImage } from "./managed.ts";
import { minimaxImage, minimaxMusic, minimaxSpeech } from "./minimax.ts";
import { minimaxVideo } from "./minimax-video.ts";
import { openaiImage, openaiSpeech } from "./openai.ts";
import { openaiVideo } from "./openai-video.ts";
import { zhipuImage, zhipuVideo } from "./zhipu.ts";

const adapters = new Map<string, MediaAdapter>();

/** Stops the program from starting with an adapter that would fail only when someone pays for it. */
export function assertAdapterContracts(list: readonly MediaAdapter[]): void {
  const seen = new Set<string>();
  for (const adapter of list) {
    const { id, execution } = adapter;
    // Looks at the object at run time, which also catches adapters that got past the types through
    // a cast.
    const does = (operation: string) => typeof Reflect.get(adapter, operation) === "function";
    if (seen.has(id)) throw new Error(`duplicate media adapter: ${id}`);
    seen.add(id);
    if (execution === "remote_task" && !(does("submit") && does("query"))) {
      throw new Error(`remote_task adapter ${id} must implement submit and query`);
    }
    if (execution === "direct" && !does("generate")) throw new Error(`direct adapter ${id} must implement generate`);
  }
}

export function registerMediaAdapters(list: readonly MediaAdapter[]): void {
  // Must stay ahead of `clear`: if the check throws, the earlier adapters are still registered. A
  // list replaces the former one and doesn't add to it.
  assertAdapterContracts(list);
  adapters.clear();
  for (const adapter of list) adapters.set(adapter.id, adapter);
}

/**
 * A Map knows only what was put into it, so a name like "toString" gives undefined, which a plain
 * object would not.
 */
export const getMediaAdapter = (id: string | null | undefined): MediaAdapter | undefined => adapters.get(id ?? "");

registerMediaAdapters([
  falImage,
  falVideo,
  autodlVideo,
  minimaxImage,
  minimaxVideo,
  minimaxSpeech,
  minimaxMusic,
  zhipuImage,
  zhipuVideo,
  openaiImage,
  openaiSpeech,
  openaiVideo,
  geminiImage,
  geminiSpeech,
  geminiVideo,
  managedImage,
  ...hiapiAdapters,
]);
