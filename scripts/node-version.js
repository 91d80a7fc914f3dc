import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { delimiter } from "node:path";
import { fileURLToPath } from "node:url";
import { stop } from "./machine.js";

const PROGRAMS = fileURLToPath(new URL("../node_modules/.bin", import.meta.url));

/** Comes with the packages on Linux x64, for machines whose own is older; first on the path of every npm script. */
export const NEWER_NODE = `${PROGRAMS}/node`;

/** Whether this Node can run the program. */
export const isNewNode = isAtLeast("22.19", process.versions.node);

export const hasNewNode = () => isNewNode || existsSync(NEWER_NODE);

/** npm runs on the machine's own Node, and leaves out without a word what doesn't fit it. */
export function ensureNode() {
  const { stdout } = spawnSync("node", ["--version"], { encoding: "utf8", env: machineEnvironment() });
  const version = stdout?.trim().slice(1) || process.versions.node;
  const bringsNewer = process.platform === "linux" && process.arch === "x64";
  const needed = !bringsNewer ? "22.19" : isAtLeast("21.0", version) ? "22.12" : "20.19";
  if (isAtLeast(needed, version)) return;
  stop(
    `lumavane needs Node ${needed} or newer, and this is ${version}: please install a newer one from https://nodejs.org.`,
  );
}

/** Without the newer Node on its path: npm may replace that. */
export function machineEnvironment() {
  if (process.platform === "win32") return process.env;
  const folders = (process.env.PATH ?? "").split(delimiter).filter((folder) => folder !== PROGRAMS);
  return { ...process.env, PATH: folders.join(delimiter) };
}

/** @type {(wanted: string, version: string) => boolean} */
function isAtLeast(wanted, version) {
  const [major = 0, minor = 0] = version.split(".").map(Number);
  const [wantedMajor = 0, wantedMinor = 0] = wanted.split(".").map(Number);
  return major > wantedMajor || (major === wantedMajor && minor >= wantedMinor);
}
