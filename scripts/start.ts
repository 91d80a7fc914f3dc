import { spawnSync } from "node:child_process";
import { homedir } from "node:os";
import { fileURLToPath } from "node:url";
import { handOverToInstance } from "../host/shell/instance-lock.ts";
import { userDataFolder } from "../host/shell/system.ts";
import { ensureMachineHas } from "./machine.ts";
import { isBuilt } from "./program-build.ts";

// Before anything is built: a running program still loads files of the build that it was started from.
if (await handOverToInstance(userDataFolder(homedir()), process.argv.slice(3))) process.exit(0);

if (process.platform === "linux" && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
  console.error("lumavane is a desktop program and finds no display here.");
  process.exit(1);
}
ensureMachineHas(
  ["browser"],
  "lumavane draws its window with a browser of the Chromium family: please install Chromium, Chrome or Edge.",
);

if (!isBuilt()) {
  console.log("Building …");
  // In a process of its own: the builder would stay in the program's memory.
  const { status } = spawnSync(process.execPath, [fileURLToPath(new URL("build.ts", import.meta.url))], {
    stdio: "inherit",
  });
  if (status !== 0) process.exit(status ?? 1);
}

// The program finds its own arguments where every program does.
process.argv.splice(2, 1);
await import(new URL("../host/dist/program.js", import.meta.url).href);
