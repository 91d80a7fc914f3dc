import { spawnSync } from "node:child_process";
import { fileURLToPath } from "node:url";
import { isInstalled } from "./packages.js";
import { hasBuild, isBuilt } from "./program-build.ts";
import { takeTurn } from "./turn.js";

// Where new packages couldn't be had, the former build is the one that fits.
const isReady = () => isBuilt() || (hasBuild() && !isInstalled());

if (!isReady()) {
  const endTurn = await takeTurn();
  if (!isReady()) {
    console.log("Building …");
    // In a process of its own: the builder would stay in the program's memory.
    const { status } = spawnSync(process.execPath, [fileURLToPath(new URL("build.ts", import.meta.url))], {
      stdio: "inherit",
    });
    if (status !== 0) process.exit(status ?? 1);
  }
  endTurn();
}

// The program finds its own arguments where every program does.
process.argv.splice(2, 1);
await import(new URL("../host/dist/program.js", import.meta.url).href);
