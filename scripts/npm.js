import { once } from "node:events";
import { fileURLToPath } from "node:url";
import { machineEnvironment } from "./node-version.js";
import { spawnProgram } from "./spawn.js";

// The lock file may lack native builds for this platform. They are added, but not to the file: it belongs to git.
const INSTALL = ["install", "--no-save", "--include=dev", "--no-audit", "--no-fund", "--loglevel=error"];
/** Among npm's errors. Some versions lose the reason, and say only the last. */
const NO_CONNECTION = /\b(EAI_AGAIN|ENOTFOUND|ECONN\w+|ETIMEDOUT|ENETUNREACH|EHOSTUNREACH)\b|Exit handler never called/;
/** @type {NodeJS.Signals[]} */
const SIGNALS = ["SIGINT", "SIGTERM", "SIGHUP"];

/**
 * Installs the packages, and ends with this process. Interrupted, npm first loads all the rest: only former packages
 * are worth that wait, for then it puts them back.
 */
export async function npmInstall(/** @type {boolean} */ hasFormer) {
  const isWindows = process.platform === "win32";
  const npm = spawnProgram("npm", [...INSTALL, "--fetch-retry-mintimeout=1000"], {
    cwd: fileURLToPath(new URL("..", import.meta.url)),
    env: machineEnvironment(),
    stdio: ["ignore", "inherit", "pipe"],
    // Out of reach of the terminal: a second Ctrl+C would keep it from putting anything back.
    detached: !isWindows,
  });
  let errors = "";
  npm.stderr?.setEncoding("utf8").on("data", (text) => {
    errors += text;
  });

  let isInterrupted = false;
  const interrupt = () => {
    if (isInterrupted) return;
    isInterrupted = true;
    if (hasFormer) console.log("Putting the former packages back …");
    npm.kill(hasFormer ? "SIGTERM" : "SIGKILL");
  };
  for (const signal of SIGNALS) process.on(signal, interrupt);
  /** @type {(number | null)[]} */
  const [code = null] = await once(npm, "close");
  for (const signal of SIGNALS) process.off(signal, interrupt);

  const isOffline = NO_CONNECTION.test(errors);
  if (code !== 0 && !isOffline && !isInterrupted) console.error(errors);
  return { code, isInterrupted, isOffline };
}
