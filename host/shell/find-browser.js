// Plain JavaScript that Node 18 can read: the first start looks for the browser before it installs anything.
import { execFileSync } from "node:child_process";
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

/** With the names by which macOS notes the browser for links. */
const MAC_APPS = {
  "Google Chrome": "com.google.chrome",
  Chromium: "org.chromium.chromium",
  "Microsoft Edge": "com.microsoft.edgemac",
  "Brave Browser": "com.brave.browser",
};
const WINDOWS_FILES = ["Google\\Chrome\\Application\\chrome.exe", "Microsoft\\Edge\\Application\\msedge.exe"];

/**
 * A browser of the Chromium family on this machine, or null. One that was used `before` goes before all others that the
 * environment doesn't name.
 */
export function findBrowser(env = process.env, platform = process.platform, before = "") {
  const named = [env.LUMAVANE_BROWSER, env.CHROMIUM].flatMap((file) => file || []).find(isExecutable);
  if (named) return named;
  const installed = usualPlaces(env, platform).filter(isExecutable);
  if (installed.includes(before)) return before;
  // macOS gives links, and clicks on a browser's icon, to any running copy of it: better one that the user doesn't open.
  const own = platform === "darwin" && installed.length > 1 ? macBrowserForLinks(env) : undefined;
  return installed.find((file) => !own || !file.endsWith(`/${own}`)) ?? installed[0] ?? null;
}

/** @type {(env: NodeJS.ProcessEnv, platform: NodeJS.Platform) => string[]} */
function usualPlaces(env, platform) {
  if (platform === "darwin") {
    const roots = ["/Applications", join(env.HOME ?? "", "Applications")];
    return Object.keys(MAC_APPS).flatMap((name) => roots.map((root) => `${root}/${name}.app/Contents/MacOS/${name}`));
  }
  if (platform === "win32") {
    const roots = [env.ProgramFiles, env["ProgramFiles(x86)"], env.LOCALAPPDATA].flatMap((root) => root ?? []);
    return roots.flatMap((root) => WINDOWS_FILES.map((file) => join(root, file)));
  }
  const folders = (env.PATH ?? "").split(delimiter).filter(Boolean);
  return NAMES.flatMap((name) => folders.map((folder) => join(folder, name)));
}

/** @type {(env: NodeJS.ProcessEnv) => string | undefined} */
function macBrowserForLinks(env) {
  const settings = "Library/Preferences/com.apple.LaunchServices/com.apple.launchservices.secure.plist";
  try {
    const args = ["-extract", "LSHandlers", "json", "-o", "-", join(env.HOME ?? "", settings)];
    const handlers = JSON.parse(
      execFileSync("plutil", args, { env, encoding: "utf8", stdio: ["ignore", "pipe", "ignore"] }),
    );
    const id = handlers.find((/** @type {any} */ one) => one.LSHandlerURLScheme === "https")?.LSHandlerRoleAll;
    return Object.entries(MAC_APPS).find(([, known]) => known === id?.toLowerCase())?.[0];
  } catch {
    // Whoever has never chosen one has no such settings.
    return undefined;
  }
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
