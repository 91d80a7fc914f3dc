import { homedir } from "node:os";
import { handOverToInstance } from "../host/shell/instance-lock.ts";
import { userDataFolder } from "../host/shell/system.ts";
import { ensureMachineHas } from "./machine.ts";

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

const { buildProgram, isBuilt } = await import("./program-build.ts");
if (!isBuilt()) {
  console.log("Building …");
  await buildProgram();
}

// The program finds its own arguments where every program does.
process.argv.splice(2, 1);
await import(new URL("../host/dist/program.js", import.meta.url).href);
