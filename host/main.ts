import { mkdir } from "node:fs/promises";
import { homedir } from "node:os";
import { ACCOUNT, APP_RELEASE, INITIAL_RELEASE_STATE } from "#lib/desktop/account.ts";
import { TASKS } from "#lib/desktop/tasks.ts";
import { startAssets } from "./assets/start.ts";
import { messageOf, noArguments } from "./channels.ts";
import { createHostContext, type HostProcess, type Room } from "./context.ts";
import { startFetchProxy } from "./fetch-proxy.ts";
import type { Shell } from "./shell/types.ts";
import { DESKTOP_SCHEME, registerDesktopAuthDeepLinks } from "./sign-in-links.ts";
import { normalizeCount } from "./task-close.ts";
import { isGrantedPermission } from "./window-rules.ts";

/** The whole program, in the order in which it starts. Settles when the window is there and every channel answers. */
export async function startHost(shell: Shell, system: HostProcess, home = homedir()): Promise<void> {
  const host = createHostContext(shell, system, home);
  const { door, folders, windows } = host;
  if (!registerDesktopAuthDeepLinks(shell, host.signInLinks, shell.argv, windows.focusMainWindow)) return;

  const rooms: Room[] = [];
  /** Keeps a room for its end, and hands on what it lends to the rooms after it. */
  const open = async <R extends Room>(starting: Promise<R>): Promise<R> => {
    const room = await starting;
    rooms.push(room);
    return room;
  };

  shell.onBeforeQuit((cancel) => {
    if (windows.closing.isForceClosing()) return;
    cancel();
    void windows.closing.requestAppQuit();
  });
  shell.onAllWindowsClosed(() => {
    if (system.platform !== "darwin") shell.quit();
  });
  shell.onWillQuit(() => stopAll(rooms));

  try {
    await shell.ready();
    shell.setPermissionRule(isGrantedPermission);
    if (shell.packaged) shell.registerScheme(DESKTOP_SCHEME);

    // The order of the rooms: account, managed models, skills, files, agent, network, releases.
    door.handle(ACCOUNT.getState, noArguments, () => ({ state: "signed-out" }));
    await open(startAssets(host));
    await createAgentSessionFolder(shell, folders.agentSessions);
    await open(startFetchProxy(host));
    door.handle(APP_RELEASE.getState, noArguments, () => INITIAL_RELEASE_STATE);

    door.listen(
      TASKS.setActiveCount,
      ([count]) => [normalizeCount(count)],
      ([count], sender) => windows.taskCounts.setActiveCount(sender.id, count),
    );
    // Last: every channel answers before the page can ask.
    windows.createWindow();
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

/** The last first: a room may use those that were there before it. */
async function stopAll(rooms: Room[]): Promise<void> {
  for (const room of rooms.reverse()) {
    try {
      await room.stop();
    } catch (failure) {
      console.error("[host] a room didn't stop:", failure);
    }
  }
}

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
