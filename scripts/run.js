// Runs one of the project's commands: node scripts/run.js <command> [arguments]
// Plain JavaScript that Node 20 can read: it runs before anything is installed, and installs what the rest needs.
import { spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const [command, ...args] = process.argv.slice(2);

if (!isInstalled()) install();

const script = new URL(`./${command}.ts`, import.meta.url);
if (isModern(process.versions.node)) await import(script.href);
else {
  // The packages brought a newer Node along, first on the path of every npm script.
  const version = spawnSync("node", ["--version"], { encoding: "utf8" }).stdout ?? "";
  if (!isModern(version.replace("v", ""))) {
    console.error("lumavane needs Node 22.19 or newer: please install it.");
    process.exit(1);
  }
  const { status } = spawnSync("node", [process.argv[1], command, ...args], { stdio: "inherit", cwd: root });
  process.exit(status ?? 1);
}

function isModern(version) {
  const [major = 0, minor = 0] = version.split(".").map(Number);
  return major > 22 || (major === 22 && minor >= 19);
}

/** Every package that the lock file names is there in its version; only optional ones may be missing. */
function isInstalled() {
  const installed = readPackages("node_modules/.package-lock.json");
  return Object.entries(readPackages("package-lock.json")).every(([path, wanted]) => {
    if (path === "") return true;
    const found = installed[path];
    return found ? found.version === wanted.version : Boolean(wanted.optional || wanted.peer);
  });
}

function readPackages(file) {
  return existsSync(root + file) ? JSON.parse(readFileSync(root + file, "utf8")).packages : {};
}

function install() {
  console.log("Installing packages …");
  const npm = (task) =>
    spawnSync("npm", [task, "--no-audit", "--no-fund", "--loglevel=error"], {
      stdio: "inherit",
      cwd: root,
      shell: process.platform === "win32",
    });
  // The lock file may lack native builds for this platform: then it is completed.
  if (npm("ci").status === 0 || npm("install").status === 0) return;
  console.error("The packages could not be installed.");
  process.exit(1);
}
