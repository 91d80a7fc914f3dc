import { Database, type KeyValueStore } from "./database.ts";
import { isOurTurn } from "./writing-turn.ts";

export const PAGE_STORES = [
  "app_state",
  "image_files",
  "media_files",
  "image_generation_logs",
  "video_generation_logs",
  "agent_chat_messages",
  "prompt_cache",
  "ai_preferences",
  "managed_catalog",
  "model_catalog",
] as const;
export type PageStore = (typeof PAGE_STORES)[number];

const page = new Database("lumavane", PAGE_STORES);
const plugins = new Database("lumavane-plugins");

/** One of the page's own stores. */
export const pageStore = <T>(name: PageStore): KeyValueStore<T> => page.store<T>(name);

/** A store that belongs to a plug-in, made when it is first used. */
export const pluginStore = <T>(name: string): KeyValueStore<T> => plugins.store<T>(name);

const texts = pageStore<string>("app_state");
let isOurs = false;
void isOurTurn.then((answer) => {
  isOurs = answer;
});

/** A page that is closing has no time to wait for an answer that is known. */
async function inTurn(write: () => Promise<void>): Promise<void> {
  if (!isOurs && !(await isOurTurn)) throw new Error("open_in_another_tab");
  return write();
}

/** The texts of the page's persisted stores, each a whole list: a second tab would write over the first one's. */
export const appState: KeyValueStore<string> = {
  ...texts,
  set: (key, value) => inTurn(() => texts.set(key, value)),
  remove: (key) => inTurn(() => texts.remove(key)),
};
