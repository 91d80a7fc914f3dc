import { completeBaseUrl } from "../../generation/config/channels.ts";
import { useAssetLibraryStore } from "../../generation/library/asset-library-store.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import type { WebdavConfig } from "../../types/ai-config.ts";
import { notify } from "../../ui/controls/notify.tsx";
import { translate } from "../../ui/i18n/runtime.ts";
import type { SyncDomain, SyncEvent, SyncResult } from "../contract.ts";
import { assetsDomain } from "../domains/assets.ts";
import { canvasDomain, pageStores } from "../domains/canvas.ts";
import { logsDomain } from "../domains/logs.ts";
import { openSyncMedia } from "../media/open-media.ts";
import { openWebdav } from "../webdav/open.ts";
import { shortList, syncDomains } from "./course.ts";

/** Who finds another version on the open canvas than a moment ago has to know where his own one is. */
function tellOthers(titles: string[]): void {
  notify("info", translate("config.webdav.bothKept", { titles: shortList(titles) }), { duration: 12 });
}

const domains = (server: string): SyncDomain[] => [
  canvasDomain({ ...pageStores, tellOthers }),
  assetsDomain(server),
  logsDomain("image-workbench"),
  logsDomain("video-workbench"),
];

interface Store<T> {
  getState(): T;
  subscribe(listener: (state: T) => void): () => void;
}
const until = <T>(store: Store<T>, holds: (state: T) => boolean) =>
  new Promise<void>((resolve) => {
    if (holds(store.getState())) return resolve();
    const stop = store.subscribe((state) => {
      if (!holds(state)) return;
      stop();
      resolve();
    });
  });

async function run(config: WebdavConfig, report: (event: SyncEvent) => void): Promise<SyncResult> {
  report({ stage: "等待本地数据加载", status: "active" });
  await until(useProjectStore, ({ hydrated }) => hydrated);
  // What can't be read now would look like a machine without projects, and the rest may never be read either.
  if (useProjectStore.getState().hydrationStatus === "error") throw new Error(translate("projects.saving.unreadable"));
  await until(useScriptEntityStore, ({ hydrated }) => hydrated);
  await until(useAssetLibraryStore, ({ hydrated }) => hydrated);
  const client = openWebdav(config);
  const openMedia = ({ key, places }: SyncDomain) => openSyncMedia({ client, domain: key, ...(places && { places }) });
  const result = await syncDomains({ client, domains: domains(completeBaseUrl(config.url)), openMedia, report });
  report({ stage: result.lacking || "同步完成", status: "success" });
  return result;
}

let running: Promise<SyncResult> | undefined;

/** One at a time: whoever asks while a sync runs gets its result, and only the first one hears how far it is. */
export function webdavSync(config: WebdavConfig, report: (event: SyncEvent) => void): Promise<SyncResult> {
  running ??= run(config, report).finally(() => {
    running = undefined;
  });
  return running;
}
