/*
 * Carries the old generation logs of the two workbenches between the page's database and the
 * manifest. Both directions use the same check for a usable log: arriving ones that pass are
 * merged and stored, those that fail are sent back unchanged.
 */
import { type Fields, isFields, text } from "../../lib/fields.ts";
import { pageStore } from "../../lib/storage/page-database.ts";
import { isNestedTooDeep } from "../../project/model/nesting.ts";
import { withDeadUrls, withoutObjectUrls } from "../addresses.ts";
import type { SyncDomain } from "../contract.ts";
import { mergeRecords } from "../merge.ts";
import { collectMedia } from "../travel.ts";

const STORES = {
  "image-workbench": "image_generation_logs",
  "video-workbench": "video_generation_logs",
} as const;

/**
 * The id serves as the database key, so it can't be empty. The depth is checked before the address
 * functions, which recurse into all that a log holds.
 */
const isLog = (value: unknown): value is Fields =>
  isFields(value) && Boolean(text(value.id)) && !isNestedTooDeep(value);
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** What older versions noted of each generation. Nobody writes these any more, so nothing changes while they travel. */
export function logsDomain(key: keyof typeof STORES): SyncDomain {
  const store = pageStore<unknown>(STORES[key]);
  const readHere = async () => {
    const records = await Promise.all((await store.keys()).map((name) => store.get(name)));
    return records.filter(isLog);
  };
  return {
    key,
    async take({ data, files }, media, say) {
      const here = await readHere();
      const merged = mergeRecords(here, withDeadUrls(listOf(data.logs).filter(isLog)), "createdAt");
      // Media come before the records: if this throws, no log has been written.
      await media.bring(collectMedia(merged), files, say);
      say("写入本地合并结果");
      // Compared by identity, so records just read from the database aren't written again.
      for (const log of merged) if (!here.includes(log)) await store.set(String(log.id), log);
    },
    async leave(arrival) {
      const unread = listOf(arrival?.data.logs).filter((value) => !isLog(value));
      const here = withoutObjectUrls(mergeRecords([], await readHere(), "createdAt"));
      const logs = [...unread, ...here];
      return { data: { ...arrival?.data, logs }, media: collectMedia(logs), count: here.length };
    },
  };
}
