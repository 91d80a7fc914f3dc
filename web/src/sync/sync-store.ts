import { create } from "zustand";
import { useAiConfigStore } from "../generation/config/ai-config-store.ts";
import { notify } from "../ui/controls/notify.tsx";
import { translate } from "../ui/i18n/runtime.ts";
import { formatByteSize } from "../ui/shared/format.ts";
import { initialWebdavProgress, type WebdavDomain } from "../ui/shared/settings-tables.ts";
import type { SyncEvent, SyncResult } from "./contract.ts";

export type DomainProgress = Pick<SyncEvent, "stage" | "current" | "total"> & Partial<Pick<SyncEvent, "status">>;

interface SyncProgress {
  /** From the press of the button until all domains have ended, whatever the user does meanwhile. */
  isSyncing: boolean;
  /** The last stage, or how the last sync ended; empty when there is nothing to tell. */
  status: string;
  hasFailed: boolean;
  domains: Record<WebdavDomain, DomainProgress>;
}
const idle = (): SyncProgress => ({ isSyncing: false, status: "", hasFailed: false, domains: initialWebdavProgress() });

export const useSyncStore = create<SyncProgress>()(idle);

/** What an ended sync has left to read. */
export function forgetLastSync(): void {
  if (!useSyncStore.getState().isSyncing) useSyncStore.setState(idle());
}

function follow({ domain, ...progress }: SyncEvent): void {
  useSyncStore.setState(({ domains, status }) => ({
    // One that is done says nothing of those that still run.
    status: domain && progress.status === "success" ? status : progress.stage,
    ...(domain && { domains: { ...domains, [domain]: progress } }),
  }));
}

const summaryOf = ({ canvases, assets, imageLogs, videoLogs, uploadedFiles, uploadedBytes }: SyncResult): string =>
  translate("config.webdav.completed", {
    projects: canvases,
    assets,
    records: imageLogs + videoLogs,
    files: uploadedFiles,
    bytes: formatByteSize(uploadedBytes),
  });

/** How a sync ended stands in the place of what was told of the one before. */
const NOTICE = { key: "webdav-sync", duration: 6 };

/** Syncs with the user's server, and tells the end wherever the user is by then. */
export async function syncNow(): Promise<void> {
  if (useSyncStore.getState().isSyncing) return;
  const { webdav, updateWebdavConfig } = useAiConfigStore.getState();
  if (!webdav.url.trim()) return notify("error", translate("config.webdav.missingUrl"), NOTICE);
  useSyncStore.setState({ ...idle(), isSyncing: true, status: translate("config.webdav.preparing") });
  try {
    const { webdavSync } = await import("./run/sync.ts");
    const result = await webdavSync(webdav, follow);
    updateWebdavConfig("lastSyncedAt", result.syncedAt);
    if (result.lacking) notify("warning", result.lacking, { ...NOTICE, duration: 12 });
    else notify("success", summaryOf(result), NOTICE);
  } catch (error) {
    const status = (error instanceof Error && error.message) || translate("config.webdav.failed");
    useSyncStore.setState({ status, hasFailed: true });
    notify("error", status, NOTICE);
  } finally {
    useSyncStore.setState({ isSyncing: false });
  }
}
