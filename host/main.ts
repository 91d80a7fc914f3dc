import { mkdir } from "node:fs/promises";
import { homedir } from "node:os";
import { INITIAL_RELEASE_STATE } from "#lib/desktop/account.ts";
import { ACCOUNT_CHANNELS, APP_RELEASE_CHANNELS, TASK_COUNT_CHANNEL } from "#lib/desktop/channels.ts";
import { readRuntimeConfig } from "#lib/endpoints.ts";
import { appFolders } from "./app-folders.ts";
import { registerLibraryAssetIpc } from "./assets/library-channels.ts";
import { createLibraryAssetStore } from "./assets/library-store.ts";
import { registerProjectAssetIpc } from "./assets/project-channels.ts";
import { createProjectAssetStore } from "./assets/project-store.ts";
import { registerProjectWorkspaceIpc } from "./assets/workspace.ts";
import { createDoor, messageOf, noArguments } from "./channels.ts";
import { loadLumavaneCloudConfig } from "./cloud-config.ts";
import { createFetchRequestRegistry, registerFetchProxy } from "./fetch-proxy.ts";
import { createAppWindows } from "./main-window.ts";
import { withoutSilenceLimit } from "./network.ts";
import { PAGE_ADDRESS } from "./page-address.ts";
import type { Shell, ShellPage } from "./shell/types.ts";
import { DESKTOP_SCHEME, DesktopAuthCallbackRouter, registerDesktopAuthDeepLinks } from "./sign-in-links.ts";
import { normalizeCount } from "./task-close.ts";
import { isGrantedPermission, isTrustedTaskCountSender } from "./window-rules.ts";

/** What the host uses of its process. */
export type HostProcess = Pick<NodeJS.Process, "env" | "platform"> & { exitCode?: NodeJS.Process["exitCode"] };

/** The whole program, in the order in which it starts. Settles when the window is there and every channel answers. */
export async function startHost(shell: Shell, system: HostProcess, home = homedir()): Promise<void> {
  const development = !shell.packaged;
  const devRendererUrl = system.env.LUMAVANE_RENDERER_URL || "http://localhost:3000/";
  const runtimeConfig = readRuntimeConfig(system.env);
  const cloudConfig = loadLumavaneCloudConfig(system.env, { development });
  const folders = appFolders(home);
  const callbacks = new DesktopAuthCallbackRouter();
  const fetchRequests = createFetchRequestRegistry({
    fetch: withoutSilenceLimit(shell.fetch),
    mediaOrigin: originOf(runtimeConfig.REMOTE_MEDIA_ORIGIN),
  });
  const windows = createAppWindows({
    shell,
    platform: system.platform,
    pageAddress: development ? devRendererUrl : PAGE_ADDRESS,
    navigation: { development, devRendererUrl, productionEntryUrl: PAGE_ADDRESS },
    externalOrigins: new Set(
      [cloudConfig.webOrigin, runtimeConfig.LUMAVANE_SITE_URL, runtimeConfig.DOCS_URL].map(originOf).filter(Boolean),
    ),
    onPageLeft: fetchRequests.abortOwner,
  });
  const isTrusted = (sender: ShellPage) => isTrustedTaskCountSender(sender, windows.owners);
  const door = createDoor(shell.channels, { isTrusted });

  if (!registerDesktopAuthDeepLinks(shell, callbacks, shell.argv, windows.focusMainWindow)) return;
  let removeFetchProxy = () => {};
  let removeAssets = async () => {};

  shell.onBeforeQuit((cancel) => {
    if (windows.closing.isForceClosing()) return;
    cancel();
    void windows.closing.requestAppQuit();
  });
  shell.onAllWindowsClosed(() => {
    if (system.platform !== "darwin") shell.quit();
  });
  shell.onWillQuit(async () => {
    removeFetchProxy();
    fetchRequests.dispose();
    // TODO: managed models: unsubscribe from signing out, remove the channels, dispose the client
    // TODO: account: remove the channels
    await removeAssets();
    // TODO: release: remove the channels, dispose the controller
    // TODO: account: dispose the sign-in controller
  });

  try {
    await shell.ready();
    shell.setPermissionRule(isGrantedPermission);
    if (shell.packaged) shell.registerScheme(DESKTOP_SCHEME);
    // TODO: account: session store, then cloud client
    // TODO: managed models: client, when there is a gateway
    // TODO: account: sign-in controller (takes `callbacks`), then its channels in place of this answer
    door.handle(ACCOUNT_CHANNELS.getState, noArguments, () => ({ state: "signed-out" }));
    // TODO: managed models: channels, and disposing the client at each signing out
    // TODO: account: restore the session, when cloudConfig.accountEnabled
    // TODO: skills: seed the program's own; a failure shows "Skill 初始化失败" and start-up goes on
    await createAgentSessionFolder(shell, folders.agentSessions);
    const library = createLibraryAssetStore({ root: folders.library });
    // TODO: agent: host, then skills channels
    const assetAccess = {
      channels: shell.channels,
      isTrustedSender: isTrusted,
      recipients: windows.recipients,
    };
    registerProjectWorkspaceIpc({ ...assetAccess, root: folders.workspaces });
    const projectFiles = createProjectAssetStore();
    const removeProjectChannels = registerProjectAssetIpc({ ...assetAccess, store: projectFiles });
    const removeLibraryChannels = registerLibraryAssetIpc({ ...assetAccess, store: library });
    removeAssets = async () => {
      removeProjectChannels();
      removeLibraryChannels();
      await Promise.all([library.close(), projectFiles.close()]);
    };
    removeFetchProxy = registerFetchProxy(shell.channels, isTrusted, fetchRequests);
    door.listen(
      TASK_COUNT_CHANNEL,
      ([count]) => [normalizeCount(count)],
      ([count], sender) => windows.taskCounts.setActiveCount(sender.id, count),
    );
    // From here to the end in one turn: every channel answers before the page can ask.
    windows.createWindow();
    // TODO: release: controller, then its channels in place of this answer, then the first check
    door.handle(APP_RELEASE_CHANNELS.getState, noArguments, () => INITIAL_RELEASE_STATE);
    shell.onActivate(() => {
      if (shell.windowCount() === 0) windows.createWindow();
    });
  } catch (failure) {
    console.error("[host] start failed:", failure);
    await shell.errorBox("lumavane 启动失败", messageOf(failure));
    system.exitCode = 1;
    shell.quit();
  }
}

const originOf = (address = ""): string => URL.parse(address)?.origin ?? "";

async function createAgentSessionFolder(shell: Shell, folder: string): Promise<void> {
  try {
    await mkdir(folder, { recursive: true });
  } catch (failure) {
    const message = messageOf(failure);
    console.error("[agent] session directory initialization failed:", message);
    await shell.errorBox(
      "Agent 会话目录初始化失败",
      `${message}\n\n应用仍会继续启动，请检查应用数据目录权限后重启应用。`,
    );
  }
}
