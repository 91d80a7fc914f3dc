import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { stop } from "./machine.js";
import { distrustPackages } from "./packages.js";

const ROOT = fileURLToPath(new URL("..", import.meta.url));
const SOURCES = ["web", "host", "bridge", "plugins", "vite.config.ts", "package.json"];
const MARK = join(ROOT, "host", "dist", ".sources");

/** Builds page, host, bridge and plug-ins, and remembers of which sources. */
export async function buildProgram(): Promise<void> {
  // Taken before the build: a file that changes meanwhile makes the next start build again.
  const sources = describeSources();
  const { createBuilder } = await import("vite").catch((): never => {
    distrustPackages();
    stop("Packages are missing, as an old Node leaves them out: please start again, to install them anew.");
  });
  const builder = await createBuilder({ configFile: join(ROOT, "vite.config.ts"), logLevel: "warn" });
  await builder.buildApp();
  writeFileSync(MARK, sources);
}

export const hasBuild = (): boolean => existsSync(MARK);

export const isBuilt = (): boolean => hasBuild() && readFileSync(MARK, "utf8") === describeSources();

/** Changes with every source's name, size and time; tests aren't part of the program. */
function describeSources(): string {
  const hash = createHash("sha256");
  const visit = (path: string) => {
    const found = statSync(join(ROOT, path));
    if (!found.isDirectory()) hash.update(`${path} ${found.size} ${found.mtimeMs}\n`);
    else for (const name of readdirSync(join(ROOT, path)).sort()) if (isSource(name)) visit(`${path}/${name}`);
  };
  SOURCES.forEach(visit);
  return hash.digest("hex");
}

const isSource = (name: string) =>
  name !== "dist" && name !== "node_modules" && !name.includes(".test.") && !name.endsWith(".tsbuildinfo");
