/*
 * Brings the desktop host up around one `rooms` object, which holds each part that gets opened and
 * is stopped when the app quits. The quit handlers come first, then the wait for the shell, then
 * the parts one after another, since later ones take what earlier ones return. Channels and the
 * first window come last. A failure after the handlers are set is logged and shown, and ends the
 * app with exit code 1.
 */
import { statfs } from "node:fs/promises";
import { homedir } from "node:os";
import { TASKS } from "#lib/desktop/tasks.ts";
import { startAgentCanvas } from "./agent/canvas/start.ts";
import { startChatGpt } from "./agent/chatgpt/start.ts";
import { startAgentFiles } from "./agent/files/start.ts";
import { startAgentMemory } from "./agent/memory/start.ts";
import { createMemoryTool } from "./agent/memory/tool.ts";
import { CHATGPT_PROVIDER } from "./agent/sessions/tool-selection.ts";
import { startSkills } from "./agent/skills/start.ts";
import { startAgent } from "./agent/start.ts";
import type { SessionRuntimeState } from "./agent/types.ts";
import { startAssets } from "./assets/start.ts";
import { messageOf, noArguments } from "./channels.ts";
import { startCloud } from "./cloud/start.ts";
import { createHostContext, type HostProcess } from "./context.ts";
import { startFetchProxy } from "./fetch-proxy.ts";
import { startManagedModels } from "./managed-models/start.ts";
import { createRooms } from "./rooms.ts";
import type { Shell } from "./shell/types.ts";
import { DESKTOP_SCHEME, registerDesktopAuthDeepLinks } from "./sign-in-links.ts";
import { startSync } from "./sync/start.ts";
import { normalizeCount } from "./task-close.ts";
import { startTextCopies } from "./text-copies/start.ts";
import { isGrantedPermission } from "./window-rules.ts";

/** The whole program, in the order in which it starts. Settles when the window is there and every channel answers. */
export async function startHost(shell: Shell, system: HostProcess, home = homedir()): Promise<void> {
  const host = createHostContext(shell, system, home);
  const { door, windows } = host;
  // On false nothing is opened and no handler is set: the promise resolves without a window.
  if (!registerDesktopAuthDeepLinks(shell, host.signInLinks, shell.argv, windows.focusMainWindow)) return;

  const rooms = createRooms();

  // A quit is held back and handed to `requestAppQuit`. Without the check for a forced close, the
  // final quit would be cancelled as well.
  shell.onBeforeQuit((cancel) => {
    if (windows.closing.isForceClosing()) return;
    cancel();
    void windows.closing.requestAppQuit();
  });
  // On macOS the app stays without windows, and `onActivate` below opens one again.
  shell.onAllWindowsClosed(() => {
    if (system.platform !== "darwin") shell.quit();
  });
  // Set before the first room opens, so a quit during the start reaches it too.
  shell.onWillQuit(() => rooms.stop());

  try {
    await shell.ready();
    shell.setPermissionRule(isGrantedPermission);
    if (shell.packaged) shell.registerScheme(DESKTOP_SCHEME);

    const account = await rooms.open(startCloud(host));
    const { managedAccess: managed } = await rooms.open(startManagedModels(host, account.client));
    const copies = await rooms.open(startTextCopies(host));
    const { library, projectFiles } = await rooms.open(startAssets(host));
    const { skills } = await rooms.open(startSkills(host));
    // The agent starts after what it works with, and lends them these.
    const session = (sessionId: string): SessionRuntimeState => agent.session(sessionId);
    // Like `session` above, this reads `agent` only when called. Until `startAgent` has settled, a
    // call throws a ReferenceError, so the parts opened in between may keep both functions but
    // must not call them while starting.
    const stopWork = (): Promise<void> => agent.abortProvider(CHATGPT_PROVIDER);
    const { files } = await rooms.open(startAgentFiles(host, session));
    const canvas = await rooms.open(startAgentCanvas(host, library, files.of));
    const { memory } = await rooms.open(startAgentMemory(host));
    const callbackHost = system.env.PI_OAUTH_CALLBACK_HOST;
    const chatgpt = await rooms.open(startChatGpt(host, { files, stopWork, callbackHost }));
    const agent = await rooms.open(
      startAgent(host, {
        canvas,
        ...(managed ? { managed } : {}),
        knowledge: {
          models: chatgpt.models,
          skills,
          readMemory: memory.block,
          // The workspace goes in as a function, so the memory tool reads the state's path when it
          // asks, not when it is made.
          tools: (state, running) => [
            chatgpt.tool(state, running),
            createMemoryTool(memory, () => state.workspacePath),
          ],
        },
      }),
    );
    await rooms.open(startFetchProxy(host));
    await rooms.open(startSync(host, { library, projectFiles }));

    door.listen(
      TASKS.setActiveCount,
      ([count]) => [normalizeCount(count)],
      ([count], sender) => windows.taskCounts.setActiveCount(sender.id, count),
    );
    // Free blocks times block size gives bytes: 1,000 blocks of 4,096 are 4,096,000.
    door.handle(TASKS.freeSpace, noArguments, async () => {
      const { bavail, bsize } = await statfs(host.folders.data);
      return bavail * bsize;
    });
    // Last: every channel answers before the page can ask.
    windows.createWindow(copies.settings);
    shell.onActivate(() => {
      if (shell.windowCount() === 0) windows.createWindow(copies.settings);
    });
  } catch (failure) {
    console.error("[host] start failed:", failure);
    await shell.errorBox("lumavane 启动失败", messageOf(failure));
    // The failure isn't rethrown, so the exit code is what tells the outside. It is set before
    // `quit`.
    system.exitCode = 1;
    shell.quit();
  }
}
