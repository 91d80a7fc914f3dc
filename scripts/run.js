// Runs a script of this folder, or a program of the packages: node scripts/run.js <command> [arguments]
// The .js files here run before the packages are there: plain JavaScript that Node 18 can read.
import { once } from "node:events";
import { existsSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { ensureWindow } from "./machine.js";
import { ensureNode, isNewNode, NEWER_NODE } from "./node-version.js";
import { install, isInstalled, reachProgram } from "./packages.js";
import { spawnProgram } from "./spawn.js";

const [command = "", ...args] = process.argv.slice(2);

if (!isNewNode && existsSync(NEWER_NODE)) await goOnIn(NEWER_NODE, process.argv.slice(1));

// First of all: a running program still loads files of its build and of its packages.
if (command === "start" && (await reachProgram(args))) process.exit();

const isReady = isInstalled();
if (!isReady) ensureNode();
if (command === "start" || command === "dev") ensureWindow();
if (!isReady) await install();

const script = new URL(`${command}.ts`, import.meta.url);
if (!existsSync(script)) await goOnIn(command, args);
if (!isNewNode) await goOnIn(NEWER_NODE, [fileURLToPath(script), command, ...args]);
await import(script.href);

async function goOnIn(/** @type {string} */ program, /** @type {string[]} */ args) {
  const child = spawnProgram(program, args, { stdio: "inherit" });
  // It decides when it ends. Ctrl+C and a closing terminal reach both.
  for (const signal of ["SIGINT", "SIGHUP"]) process.on(signal, () => {});
  process.on("SIGTERM", () => child.kill());
  const [code] = await once(child, "exit");
  process.exit(code ?? 1);
}
