/*
 * Brings each domain into line with the server: read the remote manifest, merge it into the local
 * data, upload media, then write a new manifest on condition that the remote one hasn't changed.
 * If it has, the domain starts over from the reading, so the other machine's work is merged before
 * anything replaces it. Domains run side by side with their own media, and their counts are added
 * up once all have ended well.
 */
import { translate } from "../../ui/i18n/runtime.ts";
import { formatByteSize } from "../../ui/shared/format.ts";
import { type WebdavDomain, webdavDomainLabelKey } from "../../ui/shared/settings-tables.ts";
import type { Arrival, Say, SentMedia, SyncDomain, SyncEvent, SyncMedia, SyncResult } from "../contract.ts";
import type { WebdavClient } from "../webdav/client.ts";
import { readManifest } from "./read-manifest.ts";
import { writeManifest } from "./write-manifest.ts";

/** More machines than that don't write at the same time: the server's answers can't be trusted. */
const MAX_TRIES = 10;

export interface Course {
  client: Pick<WebdavClient, "read" | "replace">;
  domains: readonly SyncDomain[];
  openMedia(domain: SyncDomain): SyncMedia;
  report(event: SyncEvent): void;
}

interface End extends Omit<SentMedia, "files"> {
  mergedRemote: boolean;
  count: number;
  files: number;
  manifestBytes: number;
}

const MAX_NAMES = 3;
/**
 * Four names a, b, c and d give "a · b · c · …", while three are shown in full.
 */
export const shortList = (names: readonly string[]): string =>
  [...names.slice(0, MAX_NAMES), ...(names.length > MAX_NAMES ? ["…"] : [])].join(" · ");

const lackingText = (names: readonly string[]): string =>
  names.length > 0 ? translate("config.webdav.lacking", { count: names.length, names: shortList(names) }) : "";

/**
 * Null means that there is nothing to merge, as on the first sync. A foreign manifest throws,
 * which stops the domain before it uploads or overwrites anything.
 */
async function arrivalOf(content: Blob | null, key: WebdavDomain): Promise<Arrival | null> {
  const manifest = content ? await readManifest(content, key) : "none";
  if (manifest === "none") return null;
  if (manifest !== "foreign") return manifest;
  const domain = translate(`config.webdav.domains.${webdavDomainLabelKey(key)}`);
  throw new Error(translate("config.webdav.errors.invalidManifest", { domain }));
}

async function syncDomain(client: Course["client"], domain: SyncDomain, media: SyncMedia, say: Say): Promise<End> {
  const path = `${domain.key}/manifest.json`;
  for (let tries = 0; tries < MAX_TRIES; tries++) {
    say("读取远端清单");
    const { content, state } = await client.read(path);
    const arrival = await arrivalOf(content, domain.key);
    say("读取本地数据");
    if (arrival) await domain.take(arrival, media, say);
    // Comes after the merge, so that what is left for the server includes what has just arrived.
    const { data, media: named, count } = await domain.leave(arrival, media);
    say("上传新增媒体");
    // Media go up before the manifest that names them, so other machines don't read of files that
    // are still on their way.
    const { files, ...sent } = await media.send(named, arrival?.files ?? [], say);
    const manifest = await writeManifest(domain.key, data, files);
    say(`上传清单 ${formatByteSize(manifest.size)}`);
    // The state from this round's read is the condition. False means that somebody wrote in
    // between, and the merge must be done again with his data.
    if (!(await client.replace(path, manifest, "application/json", state))) continue;
    return { ...sent, mergedRemote: arrival !== null, count, files: files.length, manifestBytes: manifest.size };
  }
  throw new Error(translate("config.webdav.errors.syncFailed"));
}

/** All domains at the same time. A failure is told when each has come to its own end. */
export async function syncDomains({ client, domains, openMedia, report }: Course): Promise<SyncResult> {
  const ends = new Map<WebdavDomain, End>();
  const failures: unknown[] = [];
  const run = async (domain: SyncDomain) => {
    const { key } = domain;
    const media = openMedia(domain);
    try {
      const say: Say = (stage, current, total) => {
        // Counts that weren't given are left out altogether, not set to undefined.
        const count = { ...(current !== undefined && { current }), ...(total !== undefined && { total }) };
        report({ domain: key, stage, ...count, status: "active" });
      };
      const end = await syncDomain(client, domain, media, say);
      ends.set(key, end);
      const lacking = lackingText(end.lacking);
      // By now the manifest is written and the rest has been synced. The domain still ends as a
      // failure, so that the user learns which files were too large.
      if (end.refused.length > 0) {
        const refused = translate("config.webdav.errors.tooLarge", { names: shortList(end.refused) });
        throw new Error([refused, lacking].filter(Boolean).join("\n"));
      }
      const whole = { stage: "完成", current: 1, total: 1 };
      report({ domain: key, ...(lacking ? { stage: lacking } : whole), status: "success" });
    } catch (error) {
      failures.push(error);
      const stage = (error instanceof Error && error.message) || translate("config.webdav.errors.syncFailed");
      report({ domain: key, stage, status: "exception" });
    } finally {
      media.end();
    }
  };
  // A failure inside a domain's sync is caught there, so it doesn't cut short the wait for the
  // others.
  await Promise.all(domains.map(run));
  // Only the first failure is thrown; the others were told through their reports.
  if (failures.length > 0) throw failures[0];

  const all = [...ends.values()];
  const sum = (field: "files" | "manifestBytes" | "uploadedFiles" | "uploadedBytes") =>
    all.reduce((total, counts) => total + counts[field], 0);
  // Zero for a domain that wasn't part of this sync.
  const countOf = (key: WebdavDomain) => ends.get(key)?.count ?? 0;
  return {
    syncedAt: new Date().toISOString(),
    mergedRemote: all.some(({ mergedRemote }) => mergedRemote),
    canvases: countOf("canvas"),
    assets: countOf("assets"),
    imageLogs: countOf("image-workbench"),
    videoLogs: countOf("video-workbench"),
    files: sum("files"),
    manifestBytes: sum("manifestBytes"),
    uploadedFiles: sum("uploadedFiles"),
    uploadedBytes: sum("uploadedBytes"),
    lacking: lackingText(all.flatMap(({ lacking }) => lacking)),
  };
}
