/*
 * Looks for the tools a command needs and, as root with apt-get on the path, installs the Debian
 * packages of those not found. Callers name entries of one table, which pairs a test with its
 * packages. The call returns when nothing is missing or the installation succeeds; otherwise it
 * prints the caller's sentence and ends the process with code 1.
 */
import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";
import { findBrowser } from "../host/shell/find-browser.ts";
import { APACHE } from "../tests/support/webdav-server.ts";

/** What a command needs of the machine, and the Debian packages that bring it. */
const NEEDS = {
  browser: { isThere: () => findBrowser() !== null, packages: ["chromium", "fonts-noto-cjk"] },
  chineseFonts: { isThere: () => fontsCover("zh"), packages: ["fonts-noto-cjk"] },
  virtualDisplay: { isThere: () => isOnPath("Xvfb"), packages: ["xvfb"] },
  windowManager: { isThere: () => isOnPath("openbox"), packages: ["openbox"] },
  keyStore: {
    isThere: () => ["gnome-keyring-daemon", "dbus-daemon"].every(isOnPath),
    packages: ["gnome-keyring", "dbus-daemon"],
  },
  webdavServer: { isThere: () => existsSync(APACHE), packages: ["apache2-bin"] },
};
type Need = keyof typeof NEEDS;

/** Installs what is missing where that is possible, else ends with the sentence that says what to do. */
export function ensureMachineHas(needs: Need[], sentence: string): void {
  const missing = needs.filter((need) => !NEEDS[need].isThere());
  if (missing.length === 0) return;
  // Two needs may share a package: browser and chineseFonts both missing give chromium and
  // fonts-noto-cjk, the latter once.
  const packages = [...new Set(missing.flatMap((need) => NEEDS[need].packages))];
  if (process.getuid?.() === 0 && isOnPath("apt-get")) {
    console.log(`Installing ${packages.join(", ")} …`);
    const aptGet = (...args: string[]) => {
      const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
      return spawnSync("apt-get", [...args, "-qq"], { stdio: ["ignore", "ignore", "inherit"], env }).status === 0;
    };
    // Its result is ignored: install may still succeed with the package lists already there.
    aptGet("update");
    if (aptGet("install", "-y", "--no-install-recommends", ...packages)) return;
  }
  console.error(sentence.replace("{packages}", packages.join(", ")));
  process.exit(1);
}

const isOnPath = (name: string) =>
  (process.env.PATH ?? "").split(delimiter).some((folder) => existsSync(join(folder, name)));

function fontsCover(language: string): boolean {
  const { status, stdout } = spawnSync("fc-list", [`:lang=${language}`, "family"], { encoding: "utf8" });
  // Without fc-list, status and stdout are both null, so the status has to be tested before trim
  // is called.
  return status === 0 && stdout.trim() !== "";
}
