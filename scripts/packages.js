import { existsSync, readFileSync, rmSync, statfsSync, statSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { stop } from "./machine.js";
import { hasNewNode, isNewNode } from "./node-version.js";
import { npmInstall } from "./npm.js";
import { takeTurn } from "./turn.js";

const ROOT = fileURLToPath(new URL("..", import.meta.url));
const PACKAGES = join(ROOT, "node_modules");
const INSTALLED = join(PACKAGES, ".package-lock.json");
/** Stands there while packages are replaced; stays when that is broken off. */
const UNFINISHED = join(PACKAGES, ".unfinished");

/** Every package that the lock file names is there in its version; only optional ones may be missing. */
export function isInstalled() {
  if (existsSync(UNFINISHED) || !hasNewNode()) return false;
  const installed = readPackages(INSTALLED);
  return Object.entries(readPackages(join(ROOT, "package-lock.json"))).every(([path, wanted]) => {
    if (path === "") return true;
    const found = installed[path];
    return found ? found.version === wanted.version : Boolean(wanted.optional || wanted.peer);
  });
}

/** @type {(file: string) => Record<string, { version: string, optional?: boolean, peer?: boolean }>} */
function readPackages(file) {
  return existsSync(file) ? JSON.parse(readFileSync(file, "utf8")).packages : {};
}

/** Where new packages can't be had, the former ones stay. */
export async function install() {
  const endTurn = await takeTurn();
  if (!isInstalled()) await load();
  endTurn();
}

async function load() {
  const isRenewal = existsSync(INSTALLED) && !existsSync(UNFINISHED);
  const giveUp = isRenewal ? console.error : stop;
  if (isRenewal && (await reachProgram())) {
    return giveUp("lumavane is open and keeps its packages: to renew them, please close it and start this again.");
  }
  const tightPlace = findTightPlace(isRenewal);
  if (tightPlace) return giveUp(`The packages need more room: please free ${tightPlace}.`);

  console.log(isRenewal ? "Renewing packages …" : "Installing packages, which takes a minute or two …");
  if (isRenewal) writeFileSync(UNFINISHED, "");
  else rmSync(PACKAGES, { recursive: true, force: true });

  const { code, isInterrupted, isOffline } = await npmInstall(isRenewal);
  // Killed, it has put nothing back.
  if (code !== null) rmSync(UNFINISHED, { force: true });
  if (isInterrupted) process.exit(1);
  if (code === 0 && hasNewNode()) return;
  const outcome = isRenewal
    ? "New packages could not be loaded, and the former ones stay"
    : "The packages could not be loaded";
  giveUp(`${outcome}: ${isOffline ? "please check the connection, then start again" : "npm says above why"}.`);
}

/** For packages that an older Node has left incomplete: the next command installs them anew. */
export const distrustPackages = () => writeFileSync(UNFINISHED, "");

/** Where, and how much of it, has to be free: on a full disk npm crashes after minutes. */
function findTightPlace(/** @type {boolean} */ isRenewal) {
  const cache = [process.env.npm_config_cache ?? "", homedir()].find(existsSync) ?? ROOT;
  const [packages, copies] = isRenewal ? [300, 100] : [1000, 350];
  const isOneDisk = statSync(ROOT).dev === statSync(cache).dev;
  const needs = isOneDisk ? { [ROOT]: packages + copies } : { [ROOT]: packages, [cache]: copies };
  for (const [folder, needed] of Object.entries(needs)) {
    const { bavail, bsize } = statfsSync(folder);
    const missing = needed - Math.floor((bavail * bsize) / 1e6);
    if (missing > 0) return `${missing} MB on the disk of ${folder}`;
  }
  return null;
}

/**
 * Whether the program is open. It gets these arguments, and comes to the front; without any it is only asked.
 * @param {string[]} [args]
 */
export async function reachProgram(args) {
  if (!isNewNode) return false;
  const { handOverToInstance, isInstanceRunning } = await import("../host/shell/instance-lock.ts");
  const { userDataFolder } = await import("../host/shell/system.ts");
  const folder = userDataFolder(homedir());
  return args ? handOverToInstance(folder, args) : isInstanceRunning(folder);
}
