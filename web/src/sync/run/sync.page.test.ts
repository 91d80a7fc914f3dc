/*
 * Runs the whole sync in a browser against a WebDAV server started for the test: a first upload, a
 * download into an emptied store, and a refused login.
 */
import { afterAll, expect, test } from "vitest";
import { type BrowserCommands, commands } from "vitest/browser";
import { useProjectStore } from "../../project/store/project-store.ts";
import { WEBDAV_DOMAINS } from "../../ui/shared/settings-tables.ts";
import type { SyncEvent } from "../contract.ts";
import { webdavSync } from "./sync.ts";

const { startWebdav, stopWebdav } = commands as BrowserCommands & {
  startWebdav(): Promise<{ url: string; username: string; password: string }>;
  stopWebdav(url: string): Promise<void>;
};

/**
 * Started before the tests are declared, as the configuration needs its address and login.
 */
const server = await startWebdav();
afterAll(() => stopWebdav(server.url));
const config = { ...server, directory: "site", lastSyncedAt: "" };

const titles = () => useProjectStore.getState().projects.map(({ title }) => title);

test("projects reach a machine that has none, and the whole sync is told", async () => {
  const { projectId } = useProjectStore.getState().createProject("Film");
  useProjectStore.getState().createCanvas(projectId, "Titles");
  const events: SyncEvent[] = [];
  const first = webdavSync(config, (event) => events.push(event));
  // A second call during a sync gets the same promise, so no two syncs run at once.
  expect(webdavSync(config, () => undefined)).toBe(first);
  // Nothing was on the server to merge. The count of two takes in one canvas besides "Titles".
  expect(await first).toMatchObject({ mergedRemote: false, canvases: 2, uploadedFiles: 0 });
  expect(events.at(0)).toEqual({ stage: "等待本地数据加载", status: "active" });
  expect(events.at(-1)).toEqual({ stage: "同步完成", status: "success" });
  expect(events).toContainEqual({ domain: "canvas", stage: "完成", current: 1, total: 1, status: "success" });

  // Another machine, for all that the server can tell.
  useProjectStore.setState({ projects: [] });
  // The empty store must take over the remote projects and not count as their deletion.
  expect(await webdavSync(config, () => undefined)).toMatchObject({ mergedRemote: true, canvases: 2 });
  expect(titles()).toEqual(["Film"]);

  const wrong = webdavSync({ ...config, password: "wrong" }, (event) => events.push(event));
  await expect(wrong).rejects.toThrow("WebDAV 认证失败");
  const failed = events.filter(({ status }) => status === "exception");
  // Every domain must report its own failure, though the promise rejects with just one. The
  // earlier sync left no exceptions in this list.
  expect(failed.map(({ domain }) => domain).sort()).toEqual([...WEBDAV_DOMAINS].sort());
});
