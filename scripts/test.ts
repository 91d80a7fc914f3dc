/*
 * Runs the project's checks and its Vitest tests, and turns their results into one count and one
 * exit code. Machine needs come first: what bring can't install ends the run with a sentence.
 * Without arguments, types, lint and floors go before the tests, and each adds one to the count.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { startVitest } from "vitest/node";
import { APACHE } from "../tests/support/webdav-server.ts";
import { BROWSER, bring, CHINESE_FONTS, isOnPath, stop, withCommand } from "./machine.js";

/** Everything that must hold before a change goes in. Arguments name test files, and then only those run. */
const onDebian = (isThere: () => boolean, ...packages: string[]) => ({ isThere, packages: { "apt-get": packages } });
const missing = bring([
  BROWSER,
  CHINESE_FONTS,
  onDebian(() => isOnPath("Xvfb"), "xvfb"),
  onDebian(() => isOnPath("openbox"), "openbox"),
  onDebian(() => ["gnome-keyring-daemon", "dbus-daemon"].every(isOnPath), "gnome-keyring", "dbus-daemon"),
  onDebian(() => existsSync(APACHE), "apache2-bin"),
]);
// The needs made by onDebian list packages for apt-get alone, so when one of them is missing and
// dnf is the installer found, the sentence names no command.
if (missing.length > 0) {
  stop(
    `The tests open the real program on a display of their own: please install what it needs${withCommand(missing)}.`,
  );
}

/**
 * The command's own name stands at index 2: "run.js test a.test.ts" leaves a.test.ts.
 */
const filters = process.argv.slice(3);
const count = { passed: 0, failed: 0 };

async function check(name: string, ...command: [string, ...string[]]): Promise<void> {
  const child = spawn("npx", command, { stdio: ["ignore", "inherit", "inherit"], shell: process.platform === "win32" });
  // A child ended by a signal gives null here, which counts as failed.
  const [code] = await once(child, "exit");
  count[code === 0 ? "passed" : "failed"] += 1;
  console.log(`${code === 0 ? "✓" : "✗"} ${name}`);
}

if (filters.length === 0) {
  await check("types", "tsc", "-b");
  await check("lint", "biome", "check", ".");
  await check("floors", "node", "scripts/floors.ts");
}

const vitest = await startVitest("test", filters, { run: true, watch: false });
for (const module of vitest.state.getTestModules()) {
  for (const test of module.children.allTests()) {
    const { state } = test.result();
    if (state === "passed" || state === "failed") count[state] += 1;
  }
  // A file that breaks while loading may have no tests to count, so its errors are added by
  // themselves.
  count.failed += module.errors().length;
}
count.failed += vitest.state.getUnhandledErrors().length;
await vitest.close();

console.log(`${count.passed} passed, ${count.failed} failed`);
// Filters that match no test give 0 passed and 0 failed, and that must not look like success.
process.exit(count.failed === 0 && count.passed > 0 ? 0 : 1);
