import { spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { findBrowser } from "../host/shell/find-browser.js";

/**
 * What a command needs of the machine, and the packages that bring it, by the program that installs them.
 * @typedef {{ isThere: () => boolean, packages: Record<string, string[]> }} Need
 */

/** @type {Record<string, string>} */
const INSTALLERS = {
  "apt-get": "sudo apt-get install",
  dnf: "sudo dnf install",
  pacman: "sudo pacman -S",
  brew: "brew install --cask",
};

// Ubuntu's Chromium is a snap, and no snap may open the program's folders.
const isUbuntu = existsSync("/etc/os-release") && /^ID=ubuntu$/m.test(readFileSync("/etc/os-release", "utf8"));

/** @type {Need} */
export const BROWSER = {
  isThere: () => findBrowser() !== null,
  packages: {
    ...(isUbuntu ? {} : { "apt-get": ["chromium"] }),
    dnf: ["chromium"],
    pacman: ["chromium"],
    brew: ["google-chrome"],
  },
};

/** @type {Need} */
export const CHINESE_FONTS = {
  isThere: () => Boolean(spawnSync("fc-list", [":lang=zh", "family"], { encoding: "utf8" }).stdout?.trim()),
  packages: {
    // Without fc-list they would stay missing.
    "apt-get": isOnPath("fc-list") ? ["fonts-noto-cjk"] : ["fonts-noto-cjk", "fontconfig"],
    dnf: ["google-noto-sans-cjk-fonts"],
    pacman: ["noto-fonts-cjk"],
  },
};

/** For whatever opens the program's window. */
export function ensureWindow() {
  const isLinux = process.platform === "linux";
  if (isLinux && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
    stop("lumavane opens a window and finds no display here: please start it on a desktop.");
  }
  const missing = bring(isLinux ? [BROWSER, CHINESE_FONTS] : [BROWSER]);
  if (missing.includes(BROWSER)) {
    stop(`lumavane draws its window with Chromium, Chrome or Edge: please install one of them${withCommand(missing)}.`);
  }
  if (missing.length > 0) {
    console.log(`lumavane begins in Chinese and finds no font for it: please install one${withCommand(missing)}.`);
  }
}

/** Installs what is missing where that is possible, and gives what still is. */
export function bring(/** @type {Need[]} */ needs) {
  const missing = needs.filter((need) => !need.isThere());
  const packages = missing.flatMap((need) => need.packages["apt-get"] ?? []);
  if (packages.length === 0 || process.getuid?.() !== 0 || !isOnPath("apt-get")) return missing;
  console.log(`Installing ${packages.join(", ")} …`);
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  for (const task of [["update"], ["install", "-y", "--no-install-recommends", ...packages]]) {
    spawnSync("apt-get", [...task, "-qq"], { stdio: ["ignore", "ignore", "inherit"], env });
  }
  return missing.filter((need) => !need.isThere());
}

/** The end of a sentence that asks for these. */
export function withCommand(/** @type {Need[]} */ needs) {
  const installer = Object.keys(INSTALLERS).find(isOnPath) ?? "";
  const packages = needs.map((need) => need.packages[installer]);
  return packages.includes(undefined)
    ? ""
    : `, for instance with "${INSTALLERS[installer]} ${packages.flat().join(" ")}"`;
}

export function isOnPath(/** @type {string} */ name) {
  return (process.env.PATH ?? "").split(delimiter).some((folder) => existsSync(join(folder, name)));
}

/** @type {(sentence: string) => never} */
export function stop(sentence) {
  console.error(sentence);
  process.exit(1);
}
