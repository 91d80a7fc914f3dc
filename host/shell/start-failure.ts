import { constants } from "node:fs";
import { access, mkdir, mkdtemp, rm } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { createBrowser } from "./browser.ts";
import { createDialogs } from "./dialogs.ts";
import { findBrowser } from "./find-browser.js";
import { showSystemMessage } from "./system-message.ts";

/** Makes the data folder; what can't be written there would end the program without a word later. */
export async function prepareDataFolder(folder: string, profile: string): Promise<void> {
  try {
    await mkdir(profile, { recursive: true, mode: 0o700 });
    for (const path of [folder, profile]) await access(path, constants.W_OK | constants.X_OK);
  } catch (cause) {
    throw new Error(`无法写入应用数据目录：${folder}\n\n请检查该目录的权限和磁盘，然后重新启动应用。`, { cause });
  }
}

export const START_FAILED = "lumavane 启动失败";

/** For a program that couldn't start, perhaps because its own folder can't be used: this needs none. */
export async function showStartFailure(text: string): Promise<void> {
  const executable = findBrowser();
  if (!executable) return showSystemMessage(START_FAILED, text);
  const profileDir = await mkdtemp(join(tmpdir(), "lumavane-"));
  const isDark = () => true;
  const browser = createBrowser({ executable, profileDir, isDark, debugPort: process.env.LUMAVANE_DEBUG_PORT });
  try {
    await createDialogs(browser, homedir(), isDark).errorBox(START_FAILED, text);
  } finally {
    await browser.close();
    await rm(profileDir, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
  }
}
