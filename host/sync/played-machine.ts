/*
 * Starts a host on a fake shell with its asset stores, fetch proxy and sync, opens one window and
 * prepares the workspace of project `p`. The returned client runs the web WebDAV code over that
 * page's channels, so a test takes the same way through the host as a page does. The folders and
 * the project store are handed out as well, for checking what has landed on disk.
 */
import { readdir } from "node:fs/promises";
import type { LumavaneBridge } from "#lib/desktop/types.ts";
import { createWebdavClient } from "../../web/src/sync/webdav/client.ts";
import { hostLines } from "../../web/src/sync/webdav/host-lines.ts";
import type { WebdavConfig } from "../../web/src/types/ai-config.ts";
import { startAssets } from "../assets/start.ts";
import { createHostContext } from "../context.ts";
import { startFetchProxy } from "../fetch-proxy.ts";
import { createFakeShell } from "../shell/fake.ts";
import { startSync } from "./start.ts";

export type PlayedMachine = Awaited<ReturnType<typeof playMachine>>;

/** A host with one project, and the page's way to it, for tests. */
export async function playMachine(home: string, silenceMs = 30_000) {
  const shell = createFakeShell({});
  const host = createHostContext(shell, { env: {}, platform: "linux" }, home);
  const assets = await startAssets(host);
  const proxy = await startFetchProxy(host);
  // The same limit goes to the page's lines in `client`, so a test that shortens it does so on
  // both sides.
  const sync = await startSync(host, assets, silenceMs);
  host.windows.createWindow();
  const page = shell.windows[0]?.page;
  if (!page) throw new Error("no window");
  // `never` fits whatever the bridge declares, so a wrong answer shows only at run time.
  const call = (channel: string) => async (request: unknown) => page.invoke(channel, request) as never;
  const bridge = {
    agent: { fetch: call("fetch:request"), abortFetch: call("fetch:abort") },
    sync: { transfer: call("sync:transfer"), find: call("sync:find") } as LumavaneBridge["sync"],
  };
  const { path: workspacePath } = (await page.invoke("project:ensure-workspace", "p", "Film")) as { path: string };
  return {
    page,
    bridge,
    workspacePath,
    library: host.folders.library,
    projectFiles: assets.projectFiles,
    /** Errors name the key of their text, with what is filled in. */
    client: (config: WebdavConfig) =>
      createWebdavClient(config, hostLines(bridge, silenceMs), (key, params) =>
        [key.replace("config.webdav.errors.", ""), ...Object.values(params ?? {})].join("|"),
      ),
    // Gives names without their folders, so equal names in two folders appear twice.
    filesIn: async (folder: string) =>
      (await readdir(folder, { recursive: true, withFileTypes: true }))
        .filter((entry) => entry.isFile())
        .map(({ name: file }) => file),
    async stop() {
      // Sync goes first, because its running transfers still use the stores.
      await sync.stop();
      await proxy.stop();
      await assets.stop();
    },
  };
}
