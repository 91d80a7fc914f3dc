/*
 * Runs the start command in a child process, from a copy of the project in a temporary home, and
 * checks what it prints. Fake programs and files are added step by step, so that each start gets
 * past one more check. What one test puts there stays for the next, and both use the fake npm.
 */
import { execFile } from "node:child_process";
import { cp, mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { afterAll, beforeAll, expect, test } from "vitest";
import { takeInstanceLock } from "../host/shell/instance-lock.ts";
import { userDataFolder } from "../host/shell/system.ts";

/** The project's copy on a machine that has only what is put there. */
let home: string;
/**
 * The space and the non-ASCII letters make a start fail if a script uses a URL's path without
 * decoding it.
 */
const project = "我的 程序";

async function put(path: string, text: string): Promise<void> {
  await mkdir(dirname(join(home, path)), { recursive: true });
  // The mode makes the fake programs in bin executable.
  await writeFile(join(home, path), text, { mode: 0o755 });
}

/** What a start writes. */
const start = (env = {}) =>
  new Promise<string>((resolve) => {
    const args = [join(home, project, "scripts/run.js"), "start", "a link"];
    // This replaces the whole environment: no display of the real machine gets in, and apt-get
    // isn't on the path, so nothing is installed even as root.
    const options = { env: { HOME: home, PATH: join(home, "bin"), ...env } };
    // The error is ignored because many of these starts are meant to fail. All of stdout comes
    // before stderr here, whatever the order in time: the patterns below expect "former ones stay"
    // last, though it is written before the former program runs.
    execFile(process.execPath, args, options, (_error, stdout, stderr) => resolve(stdout + stderr));
  });

beforeAll(async () => {
  home = await mkdtemp(join(tmpdir(), "lumavane-first-"));
  for (const path of ["scripts", "host/shell", "package.json", "package-lock.json", "vite.config.ts"]) {
    await cp(fileURLToPath(new URL(`../${path}`, import.meta.url)), join(home, project, path), { recursive: true });
  }
  // EAI_AGAIN among its errors is what npmInstall takes for a missing connection.
  await put("bin/npm", "#!/bin/sh\necho loading; echo EAI_AGAIN >&2; exit 1");
});
afterAll(() => rm(home, { recursive: true }));

test.runIf(process.platform === "linux")("a start says what is missing before it installs anything", async () => {
  await put("bin/node", "#!/bin/sh\necho v18.20.4");
  expect(await start()).toMatch(/^lumavane needs Node .* 18\.20\.4: .*\n$/);
  await put("bin/node", "#!/bin/sh\necho v22.19.0");
  expect(await start()).toMatch(/^.* finds no display .*\n$/);
  const display = { DISPLAY: ":1" };
  expect(await start(display)).toMatch(/^.* Chromium, Chrome or Edge: .*\n$/);
  await put("bin/chromium", "");
  expect(await start(display)).toMatch(/^.* no font .*\nInstalling .*\nloading\n.* connection.*\n$/);
});

test("an update without a connection: a running program keeps its packages, and the next start opens the former one", async () => {
  // This file makes the installation a renewal, while its empty list lacks what the lock file
  // names, so isInstalled gives false.
  await put(`${project}/node_modules/.package-lock.json`, '{ "packages": {} }');
  for (const sources of ["web", "bridge", "plugins"]) await put(`${project}/${sources}`, "");
  // This matches no hash of the sources, yet start opens the build without a new one, as a build
  // exists and the packages don't fit.
  await put(`${project}/host/dist/.sources`, "of the former sources");
  await put(`${project}/host/dist/program.js`, 'console.log("former program", process.argv[2])');
  const folder = userDataFolder(home, {});
  await mkdir(folder, { recursive: true });
  const running = await takeInstanceLock(folder, []);
  const received = new Promise((resolve) => running.onSecondInstance(resolve));
  // The arguments are handed over before the other checks, so even without a display nothing is
  // printed.
  expect([await start(), await received]).toEqual(["", ["a link"]]);

  running.release();
  const env = { DISPLAY: ":1", LUMAVANE_BROWSER: process.execPath };
  expect(await start(env)).toMatch(/Renewing .*\nloading\nformer program a link\n.* the former ones stay: .*\n$/);
});
