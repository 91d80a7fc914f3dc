import { Database, type KeyValueStore } from "./database.ts";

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

/** The texts of the page's persisted stores. */
export const appState: KeyValueStore<string> = pageStore<string>("app_state");
