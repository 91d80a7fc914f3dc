// Plain JavaScript that Node 18 can read: the first start looks for the browser before it installs anything.
import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

const NAMES = [
  "chromium",
  "chromium-browser",
  "google-chrome-stable",
  "google-chrome",
  "microsoft-edge-stable",
  "microsoft-edge",
  "brave-browser",
];

const MAC_APPS = ["Google Chrome", "Chromium", "Microsoft Edge", "Brave Browser"];
const WINDOWS_FILES = ["Google\\Chrome\\Application\\chrome.exe", "Microsoft\\Edge\\Application\\msedge.exe"];

/** A browser of the Chromium family on this machine, or null. */
export function findBrowser(env = process.env, platform = process.platform) {
  return candidates(env, platform).find(isExecutable) ?? null;
}

/** @type {(env: NodeJS.ProcessEnv, platform: NodeJS.Platform) => string[]} */
function candidates(env, platform) {
  const named = [env.LUMAVANE_BROWSER, env.CHROMIUM].flatMap((file) => file || []);
  if (platform === "darwin") {
    return [...named, ...MAC_APPS.map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`)];
  }
  if (platform === "win32") {
    const roots = [env.ProgramFiles, env["ProgramFiles(x86)"], env.LOCALAPPDATA].flatMap((root) => root ?? []);
    return [...named, ...roots.flatMap((root) => WINDOWS_FILES.map((file) => join(root, file)))];
  }
  const folders = (env.PATH ?? "").split(delimiter).filter(Boolean);
  return [...named, ...NAMES.flatMap((name) => folders.map((folder) => join(folder, name)))];
}

/** @type {(file: string) => boolean} */
function isExecutable(file) {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
