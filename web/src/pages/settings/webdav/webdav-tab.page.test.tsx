/*
 * Renders the WebDAV tab in a browser page and checks what the user can read and press before,
 * during and after a sync. The network side is mocked: playSync gives a test the progress listener
 * and both ends of the promise, so the test decides when a stage is reported and how the run ends.
 * The config store and the sync store are the real ones and outlive a single test, so beforeEach
 * sets the server record anew and afterEach forgets the last sync. The last test calls the stage
 * functions directly.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { render } from "vitest-browser-react";
import "../../../app/styles.css";
import { useAiConfigStore } from "../../../generation/config/ai-config-store.ts";
import { DEFAULT_WEBDAV_CONFIG } from "../../../generation/config/defaults.ts";
import type { SyncEvent, SyncResult } from "../../../sync/contract.ts";
import { webdavSync } from "../../../sync/run/sync.ts";
import { forgetLastSync, syncNow } from "../../../sync/sync-store.ts";
import { Notices } from "../../../ui/controls/notify.tsx";
import { setUiLanguage } from "../../../ui/i18n/runtime.ts";
import { shareDone, stageLabel } from "./sync-stages.ts";
import { WebdavTab } from "./webdav-tab.tsx";

// Vitest lifts these mocks above the imports, so the sync store already gets the mock when it
// loads. Without an implementation it returns undefined, hence playSync before a sync is started.
vi.mock("../../../sync/run/sync.ts", () => ({ webdavSync: vi.fn() }));
// The tab imports this module only when a test is run, and the mock serves that late import too.
// Its test resolves, so a connection test succeeds here.
vi.mock("../../../sync/webdav/open.ts", () => ({ openWebdav: () => ({ test: async () => undefined }) }));

const button = (name: string) => page.getByRole("button", { name, exact: true });
const webdav = () => useAiConfigStore.getState().webdav;
const result: SyncResult = {
  syncedAt: "2026-03-04T05:06:00.000Z",
  mergedRemote: false,
  canvases: 2,
  assets: 3,
  imageLogs: 4,
  videoLogs: 5,
  files: 9,
  manifestBytes: 100,
  uploadedFiles: 6,
  uploadedBytes: 2048,
  lacking: "",
};

/** Below the notices, which would catch the clicks. */
const openTab = () => render(<WebdavTab />, { wrapper: ({ children }) => <div className="pt-60">{children}</div> });

/**
 * Stands in for one sync that stays open until the test calls resolve or reject. It must be called
 * before the sync starts, since it is what gives the mock its implementation.
 */
function playSync() {
  let resolve: (result: SyncResult) => void = () => {};
  let reject: (error: Error) => void = () => {};
  // The executor runs at once, so both ends are in place before the function returns.
  const promise = new Promise<SyncResult>((...ends) => {
    [resolve, reject] = ends;
  });
  let report: (event: SyncEvent) => void = () => {};
  vi.mocked(webdavSync).mockImplementation((_, listener) => {
    report = listener;
    return promise;
  });
  // The wrapper looks up the listener when it is called. Returning report itself would hand out
  // the empty function, because the real listener comes only with the call of webdavSync.
  return { report: (event: SyncEvent) => report(event), resolve, reject };
}

beforeEach(async () => {
  setUiLanguage("en-US");
  await page.viewport(1200, 800);
  await render(<Notices />);
  // Replaces the whole webdav record, so nothing typed or synced in an earlier test remains in it.
  useAiConfigStore.setState({ webdav: { ...DEFAULT_WEBDAV_CONFIG, url: "https://dav.example.com" } });
});
afterEach(async () => {
  vi.mocked(webdavSync).mockReset();
  forgetLastSync();
  setUiLanguage("zh-CN");
  await page.viewport(414, 896);
});

test("what is typed is the record at once; without an address nothing starts", async () => {
  await openTab();
  await page.getByLabelText("Remote directory").fill("backup");
  await page.getByLabelText("Username").fill("jo");
  await page.getByLabelText("Password / app password").fill("secret");
  // Blanks count as no address, yet the record keeps them as typed: only the check trims, not the
  // store.
  await page.getByLabelText("WebDAV URL").fill("  ");
  expect(webdav()).toMatchObject({ url: "  ", directory: "backup", username: "jo", password: "secret" });
  await expect.element(page.getByLabelText("Password / app password")).toHaveAttribute("type", "password");
  await expect.element(button("Test connection")).toBeDisabled();
  await expect.element(button("Sync now")).toBeDisabled();
  // Goes past the disabled button, to show that the store itself refuses to start without an
  // address.
  await syncNow();
  await expect.element(page.getByText("Enter a WebDAV URL first")).toBeVisible();
  expect(webdavSync).not.toHaveBeenCalled();
});

test("a sync goes on behind the closed dialog, none starts beside it, and its end is told", async () => {
  const sync = playSync();
  const tab = await openTab();
  await button("Sync now").click();
  // A stage reported before the mock was called would go to the empty listener and be lost, so the
  // call is awaited first.
  await expect.poll(() => vi.mocked(webdavSync).mock.calls.length).toBe(1);
  sync.report({ domain: "assets", stage: "上传媒体 1.5MB", current: 1, total: 4, status: "active" });
  await expect.element(page.getByText("Uploading media 1.5MB · 1/4")).toBeVisible();
  // Unmounting runs the tab's cleanup, forgetLastSync, in the middle of the sync. The progress
  // must still be there when the tab opens again.
  await tab.unmount();

  const again = await openTab();
  await expect.element(page.getByText("Uploading media 1.5MB · 1/4")).toBeVisible();
  await expect.element(button("Syncing")).toBeDisabled();
  await expect.element(button("Test connection")).toBeDisabled();
  await syncNow();
  expect(webdavSync).toHaveBeenCalledTimes(1);
  await again.unmount();

  // The tab is gone by now, so the text looked for below can only come from the notices.
  sync.resolve(result);
  // The 9 records are 4 image logs and 5 video logs. The 6 files are uploadedFiles, not the 9 of
  // files, and 2048 bytes read as 2.0KB.
  const told = "Sync complete: 2 canvases, 3 assets, 9 records, and 6 files (2.0KB) uploaded";
  await expect.element(page.getByText(told)).toBeVisible();
  expect(webdav().lastSyncedAt).toBe(result.syncedAt);
});

test("what the server lacks is told in place of plain success", async () => {
  const sync = playSync();
  await openTab();
  await button("Sync now").click();
  const lacking = "Synced, but the server lacks 1 of your files: Bay.png";
  sync.report({ stage: lacking, status: "success" });
  sync.resolve({ ...result, lacking });
  await expect.element(button("Sync now")).toBeEnabled();
  await expect.poll(() => page.getByText(lacking).elements().length).toBe(2);
  expect(page.getByText(/^Sync complete/).elements()).toEqual([]);
});

test("a failed sync says why and leaves the time of the last one", async () => {
  // A time from an earlier sync, so that the check after the failure can tell whether it was left
  // alone.
  useAiConfigStore.getState().updateWebdavConfig("lastSyncedAt", result.syncedAt);
  const sync = playSync();
  await openTab();
  await button("Sync now").click();
  sync.report({ domain: "canvas", stage: "No room left", status: "exception" });
  sync.reject(new Error("No room left"));
  await expect.element(button("Sync now")).toBeEnabled();
  await expect.element(page.getByRole("listitem").filter({ hasText: /^Canvases/ })).toHaveTextContent("No room left");
  expect(webdav().lastSyncedAt).toBe(result.syncedAt);
  // The pattern stops within the day, because 05:06 UTC on March 4 is still March 3 in zones far
  // enough to the west.
  await expect.element(page.getByText(/^Last synced 03\/0/)).toBeVisible();

  // A test that succeeds wipes the failure of the last sync from the tab.
  await button("Test connection").click();
  await expect.element(page.getByText("No room left")).not.toBeInTheDocument();
});

test("stages are told in the user's language, anything else as it is, and each has its bar", () => {
  const active = { status: "active" } as const;
  // An unknown stage comes back unchanged. "constructor" is a name that plain objects inherit, so
  // a careless lookup in a table of stages would find a function there.
  expect([stageLabel("上传清单 10B"), stageLabel("恢复远端项目资产"), stageLabel("constructor")]).toEqual([
    "Uploading manifest 10B",
    "恢复远端项目资产",
    "constructor",
  ]);
  const shares = [
    { stage: "等待同步" },
    { stage: "读取远端清单", ...active },
    { stage: "恢复远端项目资产", ...active },
    { stage: "下载媒体", current: 2, total: 3, ...active },
    { stage: "上传清单 10B", ...active },
    { stage: "No room left", status: "exception" },
    { stage: "下载媒体", current: 1, total: 4, status: "success" },
  ] as const;
  // Two of three files make 67 percent, rounded. A stage without a status has an empty bar, and
  // one that has ended has a full bar, even the success at 1 of 4.
  expect(shares.map(shareDone)).toEqual([0, 12, 30, 67, 90, 100, 100]);
});
