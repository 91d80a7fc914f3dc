// Fails when a file of the page imports from a floor above its own. ARCHITECTURE.md says what the floors are.
// Tests may: they play what stands above them.
import { readFileSync } from "node:fs";
import { glob } from "node:fs/promises";
import { dirname, relative, resolve } from "node:path";
import { fileURLToPath } from "node:url";

/** From the ground up; rooms of one line may use each other. */
const PAGE = [
  ["types", "lib"],
  ["ui"],
  ["project"],
  ["generation"],
  ["canvas"],
  ["agent", "script", "plugins", "sync"],
  ["pages"],
  ["app"],
];
const CANVAS = [
  ["node-settings", "images"],
  ["open"],
  ["generation", "migrations", "export"],
  ["agent"],
  ["models", "settings", "prompt", "config-node", "surface"],
  ["nodes"],
  ["editors", "resources", "script"],
  ["page"],
];

const root = fileURLToPath(new URL("../web/src/", import.meta.url));
const IMPORT = /(?:\bfrom|\bimport)\s*\(?\s*["'](\.[^"']+|#lib\/[^"']+)["']/g;

const floorIn = (floors: string[][], room = "") => floors.findIndex((rooms) => rooms.includes(room));

/** The height of a file: its floor in the page and, behind the point, that within the canvas. Below 0: it has none. */
function heightOf(path: string): number {
  const [room, inner] = relative(root, path).split("/");
  const within = room === "canvas" ? floorIn(CANVAS, inner) : 0;
  return within < 0 ? within : floorIn(PAGE, room) + within / 10;
}

const faults: string[] = [];
for await (const name of glob("**/*.{ts,tsx}", { cwd: root })) {
  if (/\.test\.tsx?$/.test(name)) continue;
  const path = resolve(root, name);
  const height = heightOf(path);
  if (height < 0) faults.push(`web/src/${name}: name the floor of this folder in scripts/floors.ts`);
  const text = readFileSync(path, "utf8");
  for (const { 1: address = "", index } of text.matchAll(IMPORT)) {
    const target = address.startsWith("#") ? resolve(root, address.slice(1)) : resolve(dirname(path), address);
    if (heightOf(target) <= height) continue;
    const line = text.slice(0, index).split("\n").length;
    faults.push(`web/src/${name}:${line} imports ${address} from a higher floor: have it handed in instead`);
  }
}
for (const fault of faults) console.error(fault);
process.exitCode = faults.length === 0 ? 0 : 1;
