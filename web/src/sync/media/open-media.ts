import { projectFileKey } from "../../project/media/project-file-references.ts";
import { formatByteSize } from "../../ui/shared/format.ts";
import type { WebdavDomain } from "../../ui/shared/settings-tables.ts";
import type { LocalMedium, MediaPlace, Say, SyncMedia } from "../contract.ts";
import type { Medium } from "../travel.ts";
import type { SideFiles } from "../versions.ts";
import { BrokenDownloadError, type WebdavClient } from "../webdav/client.ts";
import type { WebdavFileEntry } from "../webdav/manifest.ts";
import { eachAtOnce } from "./each-at-once.ts";
import { describeFile } from "./file-entries.ts";
import { holdMedia } from "./hold-media.ts";
import { pageBlobs, projectFiles } from "./places.ts";

const TRANSFERS_AT_ONCE = 3;
/** Most of a look is the way to the host and back, which many make together. */
const LOOKS_AT_ONCE = 500;
const TELLING_MS = 50;
/** A sync that was cut off has sent files which no manifest lists. For long ones it is worth to look. */
const LONG_FILE = 1_000_000;

/** Thousands of small steps are told a few times a second. */
function seldom(say: Say, stage: string, total: number): () => void {
  let [current, told] = [0, 0];
  return () => {
    current += 1;
    const now = performance.now();
    if (current < total && now - told < TELLING_MS) return;
    told = now;
    say(stage, current, total);
  };
}

const byKey = (entries: readonly WebdavFileEntry[]) => new Map(entries.map((entry) => [entry.storageKey, entry]));

/** One download that broke off keeps nothing else from coming: the server may well have the file. */
function cutOff(error: unknown): "cut" {
  if (error instanceof BrokenDownloadError) return "cut";
  throw error;
}

/** What the user calls it, else what it is called on the server. */
const nameOf = ({ originalName, path }: WebdavFileEntry): string =>
  originalName || path.slice(path.lastIndexOf("/") + 1);

/** The same file may be listed under the reference that it has on another machine. */
function filesOn(entries: readonly WebdavFileEntry[]) {
  const hashes = new Map(entries.map(({ path, sha256 }) => [path, sha256]));
  const paths = new Map(entries.filter(({ isLost }) => !isLost).map(({ path, sha256 }) => [sha256, path]));
  return { hashAt: (path: string) => hashes.get(path), pathOf: (sha256: string) => paths.get(sha256) };
}

/** Whether the server has what lies here. Media of the page never change under their key. */
const isThere = (known: WebdavFileEntry, here: LocalMedium): boolean =>
  !known.isLost && (here.record ? known.sha256 === here.sha256 : known.bytes === here.bytes);

export interface SyncMediaOptions {
  client: Pick<WebdavClient, "get" | "put" | "sizeOf">;
  domain: WebdavDomain;
  /** Asked before those of projects and of the page's own media. */
  places?: readonly MediaPlace[];
}

export function openSyncMedia({ client, domain, places = [] }: SyncMediaOptions): SyncMedia {
  const all = [...places, projectFiles(), pageBlobs];
  const placeOf = (medium: Medium) => all.find((place) => place.keeps(medium)) ?? pageBlobs;
  const held = holdMedia(domain);
  /** Those that the server should have, and that didn't come. */
  const absent = new Map<string, WebdavFileEntry>();
  /** Sent, though no manifest that was read tells of it yet. */
  const sent = new Map<string, WebdavFileEntry>();

  /** Should the server hold something else of that size, the others will say that the file is lost. */
  const wasSent = async (known: WebdavFileEntry | undefined, { path, bytes }: WebdavFileEntry) =>
    !known && bytes >= LONG_FILE && (await client.sizeOf(path)) === bytes;

  /** What really went out, or null when the file can't be read any more. */
  async function upload(medium: Medium, entry: WebdavFileEntry): Promise<WebdavFileEntry | "too-large" | null> {
    const source = await placeOf(medium).source(medium);
    const file = source && (await client.put(entry.path, source, entry.mimeType));
    return file && file !== "too-large" ? { ...entry, ...file } : file;
  }

  return {
    async bring(media, entries, say) {
      held.add(media);
      const there = byKey(entries);
      const isMissing = media.map(() => false);
      const checked = seldom(say, "检查缺失媒体", media.length);
      await eachAtOnce(media, LOOKS_AT_ONCE, async (medium, index) => {
        isMissing[index] = there.has(medium.key) && !(await placeOf(medium).find(medium));
        checked();
      });
      const missing = media.filter((_, index) => isMissing[index]);
      if (missing.length === 0) return say("媒体已齐全", 1, 1);
      let done = 0;
      say("下载媒体", done, missing.length);
      await eachAtOnce(missing, TRANSFERS_AT_ONCE, async (medium) => {
        const entry = there.get(medium.key) as WebdavFileEntry;
        const state = await placeOf(medium).receive(client, entry, medium).catch(cutOff);
        if (state === "done" || state === "unplaced") absent.delete(medium.key);
        // Whoever has the file sends it again, and until then nobody forgets what it was.
        else absent.set(medium.key, state === "cut" ? entry : { ...entry, isLost: true });
        done += 1;
        say("下载媒体", done, missing.length);
      });
    },

    async send(media, entries, say) {
      const there = byKey(entries);
      const server = filesOn(entries);
      const listed: (WebdavFileEntry | undefined)[] = media.map(() => undefined);
      const waiting: { medium: Medium; index: number; entry: WebdavFileEntry }[] = [];
      const lacking: string[] = [];
      const refused: string[] = [];
      const checked = seldom(say, "检查本地媒体", media.length);
      await eachAtOnce(media, LOOKS_AT_ONCE, async (medium, index) => {
        const here = await placeOf(medium).find(medium);
        const gone = here ? undefined : absent.get(medium.key);
        if (gone) lacking.push(nameOf(gone));
        const known = gone ?? there.get(medium.key) ?? sent.get(medium.key);
        listed[index] = known;
        if (here && here.bytes > 0 && !(known && isThere(known, here))) {
          const entry = describeFile(domain, medium, here, known, server.hashAt);
          const path = here.record && server.pathOf(here.record.sha256);
          if (path) listed[index] = { ...entry, path };
          else waiting.push({ medium, index, entry });
        }
        checked();
      });

      let [done, uploadedFiles, uploadedBytes] = [0, 0, 0];
      if (waiting.length === 0) say("媒体无需上传", 1, 1);
      await eachAtOnce(waiting, TRANSFERS_AT_ONCE, async ({ medium, index, entry }) => {
        const stage = `上传媒体 ${formatByteSize(entry.bytes)}`;
        say(stage, done, waiting.length);
        const file = (await wasSent(listed[index], entry)) ? entry : await upload(medium, entry);
        if (file === "too-large") {
          refused.push(nameOf(entry));
          // By this the others know what they lack, and the next sync tries again.
          listed[index] = { ...entry, isLost: true };
        } else if (file) {
          listed[index] = file;
          sent.set(medium.key, file);
          if (file !== entry) {
            uploadedFiles += 1;
            uploadedBytes += file.bytes;
          }
        }
        done += 1;
        say(stage, done, waiting.length);
      });
      return { files: listed.filter((entry) => entry !== undefined), uploadedFiles, uploadedBytes, lacking, refused };
    },

    async know(media, entries) {
      const there = byKey(entries);
      const here = new Map<string, string | undefined>();
      await eachAtOnce(
        media.filter(({ ref }) => ref),
        LOOKS_AT_ONCE,
        async (medium) => {
          here.set(medium.key, (await placeOf(medium).find(medium))?.sha256);
        },
      );
      const listed: SideFiles["sha256Of"] = (ref) => there.get(projectFileKey(ref))?.sha256;
      return {
        here: { sha256Of: (ref) => here.get(projectFileKey(ref)) ?? listed(ref) },
        there: { sha256Of: listed },
      };
    },

    end: held.end,
  };
}
