import { readdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Browser, BrowserWindow } from "./browser.ts";
import { folderPage, questionPage } from "./dialog-page.ts";
import { pickWithSystemTool } from "./system-folder-dialog.ts";
import type { MessageBoxOptions } from "./types.ts";

/** Questions and choices in small windows of their own: they need no other window. */
export function createDialogs(browser: Browser, home: string) {
  async function openDialog(html: string, width: number, height: number) {
    const window = await browser.openWindow(html, { width, height });
    await window.session.send("Runtime.enable");
    await fitHeight(window, width);
    return window;
  }

  async function messageBox(options: MessageBoxOptions): Promise<number> {
    const cancelled = options.cancelId ?? options.buttons.length - 1;
    const window = await openDialog(questionPage(options), 460, 260);
    const chosen = await nextAnswer<number>(window);
    closeWindow(window);
    return chosen === null || chosen < 0 ? cancelled : chosen;
  }

  async function browseFolders(): Promise<string | null> {
    const window = await openDialog(folderPage(), 520, 460);
    let folder = home;
    for (;;) {
      const shown = JSON.stringify([folder, await listFolders(folder)]);
      const answer = nextAnswer<{ open?: string; chosen?: string | null }>(window);
      await window.session.send("Runtime.evaluate", { expression: `show(...${shown})` });
      const { open, chosen = null } = (await answer) ?? {};
      if (open === undefined) {
        closeWindow(window);
        return chosen;
      }
      folder = open;
    }
  }

  return {
    messageBox,
    async errorBox(title: string, text: string): Promise<void> {
      try {
        await messageBox({ type: "error", title, message: text, buttons: ["确定"] });
      } catch (error) {
        console.error(`${title}: ${text}`, error);
      }
    },
    async pickFolder(): Promise<string | null> {
      const picked = await pickWithSystemTool(home);
      return picked === undefined ? browseFolders() : picked;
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

function closeWindow({ session }: BrowserWindow): void {
  session.send("Page.close").catch(() => {});
}

/** As high as its text, title bar included, but never higher than the text needs to stay readable on a small screen. */
async function fitHeight(window: BrowserWindow, width: number): Promise<void> {
  const expression = "[document.body.scrollHeight, outerHeight - innerHeight]";
  const { result } = await window.session.send<{ result: { value: [number, number] } }>("Runtime.evaluate", {
    expression,
    returnByValue: true,
  });
  const [content, bar] = result.value;
  await window.setBounds({ width, height: Math.min(content + bar, 640) });
}

async function listFolders(folder: string): Promise<[name: string, path: string][]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const names = entries.filter((entry) => entry.isDirectory() && !entry.name.startsWith(".")).map(({ name }) => name);
  return [["..", dirname(folder)], ...names.sort().map((name): [string, string] => [name, join(folder, name)])];
}
