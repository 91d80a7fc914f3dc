import { readdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { Browser, BrowserWindow } from "./browser.ts";
import { blankPage, type FolderListing, folderPage, questionPage } from "./dialog-page.ts";
import { pickWithSystemTool } from "./system-folder-dialog.ts";
import { showSystemMessage } from "./system-message.ts";
import type { FolderWords, MessageBoxOptions } from "./types.ts";

/** Questions and choices in small windows of their own: they need no other window. */
export function createDialogs(browser: Browser, home: string, isDark: () => boolean) {
  const shown = new Set<BrowserWindow>();

  /** What it shows goes over the pipe: the first page of a window stands in a command line, which others can read. */
  async function openDialog(html: string, width: number, height: number) {
    const window = await browser.openWindow(blankPage(isDark()), { width, height });
    shown.add(window);
    void window.closed.then(() => shown.delete(window));
    await window.session.send("Runtime.enable");
    const write = `document.open(), document.write(${JSON.stringify(html)}), document.close()`;
    const expression = `document.URL !== "about:blank" && (${write}, true)`;
    const isWritten = async () =>
      (await window.session.send<{ result: { value?: boolean } }>("Runtime.evaluate", { expression })).result.value;
    // The first page may still be on its way, and would take the place of what stands there sooner.
    while ((await isWritten()) === false) await pause(20);
    return window;
  }

  async function messageBox(options: MessageBoxOptions): Promise<number> {
    const cancelled = options.cancelId ?? options.buttons.length - 1;
    const height = heightOf([options.message, options.detail ?? ""].join("\n"));
    const window = await openDialog(questionPage(isDark(), options), 480, height);
    const chosen = await nextAnswer<number>(window);
    await closeWindow(window);
    return chosen === null || chosen < 0 ? cancelled : chosen;
  }

  async function browseFolders(words: FolderWords): Promise<string | null> {
    const window = await openDialog(folderPage(isDark(), await listFolders(home), words), 520, 480);
    for (;;) {
      const { open, chosen = null } = (await nextAnswer<{ open?: string; chosen?: string | null }>(window)) ?? {};
      if (open === undefined) {
        await closeWindow(window);
        return chosen;
      }
      const listing = JSON.stringify(await listFolders(open));
      await window.session.send("Runtime.evaluate", { expression: `show(${listing})` });
    }
  }

  return {
    messageBox,
    /** Another window may have covered them. */
    bringToFront() {
      for (const { session } of shown) session.send("Page.bringToFront").catch(() => {});
    },
    async errorBox(title: string, text: string): Promise<void> {
      try {
        await messageBox({ type: "error", title, message: text, buttons: ["确定"] });
      } catch (error) {
        console.error(`${title}: ${text}`, error);
        await showSystemMessage(title, text);
      }
    },
    async pickFolder(words: FolderWords): Promise<string | null> {
      const picked = await pickWithSystemTool(home);
      return picked === undefined ? browseFolders(words) : picked;
    },
  };
}

/** The next value that the dialog's page hands over; null when its window is closed. */
async function nextAnswer<Value>({ session, closed }: BrowserWindow): Promise<Value | null> {
  const answered = new Promise<Value>((resolve) => {
    session.on("Runtime.bindingCalled", ({ payload }: { payload: string }) => resolve(JSON.parse(payload) as Value));
  });
  await session.send("Runtime.addBinding", { name: "answerHost" }).catch(() => {});
  return Promise.race([answered, closed.then(() => null)]);
}

async function closeWindow({ session, closed }: BrowserWindow): Promise<void> {
  session.send("Page.close").catch(() => {});
  await closed;
}

/** High enough for its text, where a Chinese character is twice as wide as a Latin one; too much of it scrolls. */
function heightOf(text: string): number {
  const width = (line: string) => [...line].reduce((sum, character) => sum + (character > "\u2e7f" ? 2 : 1), 0);
  const lines = text.split("\n").reduce((sum, line) => sum + Math.max(1, Math.ceil(width(line) / 56)), 0);
  return Math.min(150 + lines * 23, 640);
}

async function listFolders(folder: string): Promise<FolderListing> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const names = entries.filter((entry) => entry.isDirectory() && !entry.name.startsWith(".")).map(({ name }) => name);
  return { path: folder, folders: [["..", dirname(folder)], ...names.sort().map(inside)] };

  function inside(name: string): [string, string] {
    return [name, join(folder, name)];
  }
}
