import { translate } from "../../ui/i18n/runtime.ts";
import { formatByteSize } from "../../ui/shared/format.ts";
import { type WebdavDomain, webdavDomainLabelKey } from "../../ui/shared/settings-tables.ts";
import type { Arrival, Say, SyncDomain, SyncEvent, SyncMedia, SyncResult } from "../contract.ts";
import type { WebdavClient } from "../webdav/client.ts";
import { readManifest } from "./read-manifest.ts";
import { writeManifest } from "./write-manifest.ts";

/** More machines than that don't write at the same time: the server's answers can't be trusted. */
const MAX_TRIES = 10;

/** One domain with its files, for one sync. */
export interface SyncTask {
  domain: SyncDomain;
  media: SyncMedia;
}

type Counts = Omit<SyncResult, "syncedAt" | "projects" | "assets" | "imageLogs" | "videoLogs"> & { count: number };

async function arrivalOf(content: Blob | null, key: WebdavDomain): Promise<Arrival | null> {
  const manifest = content ? await readManifest(content, key) : "none";
  if (manifest === "none") return null;
  if (manifest !== "foreign") return manifest;
  const domain = translate(`config.webdav.domains.${webdavDomainLabelKey(key)}`);
  throw new Error(translate("config.webdav.errors.invalidManifest", { domain }));
}

async function syncDomain(client: WebdavClient, { domain, media }: SyncTask, say: Say): Promise<Counts> {
  const path = `${domain.key}/manifest.json`;
  const sum = { uploadedFiles: 0, uploadedBytes: 0 };
  for (let tries = 0; tries < MAX_TRIES; tries++) {
    say("读取远端清单");
    const { content, state } = await client.read(path);
    const arrival = await arrivalOf(content, domain.key);
    say("读取本地数据");
    if (arrival) await domain.take(arrival, media, say);
    const { data, media: named, count } = await domain.leave(arrival, media);
    say("上传新增媒体");
    const { files, uploadedFiles, uploadedBytes } = await media.send(named, arrival?.files ?? [], say);
    sum.uploadedFiles += uploadedFiles;
    sum.uploadedBytes += uploadedBytes;
    const manifest = await writeManifest(domain.key, data, files);
    say(`上传清单 ${formatByteSize(manifest.size)}`);
    if (!(await client.replace(path, manifest, "application/json", state))) continue;
    return { ...sum, mergedRemote: arrival !== null, count, files: files.length, manifestBytes: manifest.size };
  }
  throw new Error(translate("config.webdav.errors.syncFailed"));
}

/** All domains at the same time. A failure is told when each has come to its own end. */
export async function syncDomains(
  client: WebdavClient,
  tasks: readonly SyncTask[],
  report: (event: SyncEvent) => void,
): Promise<SyncResult> {
  const ends = new Map<WebdavDomain, Counts>();
  const failures: unknown[] = [];
  const run = async (task: SyncTask) => {
    const domain = task.domain.key;
    try {
      const say: Say = (stage, current, total) =>
        report({
          domain,
          stage,
          status: "active",
          ...(current !== undefined && { current }),
          ...(total !== undefined && { total }),
        });
      ends.set(domain, await syncDomain(client, task, say));
      report({ domain, stage: "完成", current: 1, total: 1, status: "success" });
    } catch (error) {
      failures.push(error);
      const stage = (error instanceof Error && error.message) || translate("config.webdav.errors.syncFailed");
      report({ domain, stage, status: "exception" });
    }
  };
  await Promise.all(tasks.map(run));
  if (failures.length > 0) throw failures[0];

  const all = [...ends.values()];
  const sum = (field: "files" | "manifestBytes" | "uploadedFiles" | "uploadedBytes") =>
    all.reduce((total, counts) => total + counts[field], 0);
  const countOf = (key: WebdavDomain) => ends.get(key)?.count ?? 0;
  return {
    syncedAt: new Date().toISOString(),
    mergedRemote: all.some(({ mergedRemote }) => mergedRemote),
    projects: countOf("canvas"),
    assets: countOf("assets"),
    imageLogs: countOf("image-workbench"),
    videoLogs: countOf("video-workbench"),
    files: sum("files"),
    manifestBytes: sum("manifestBytes"),
    uploadedFiles: sum("uploadedFiles"),
    uploadedBytes: sum("uploadedBytes"),
  };
}
