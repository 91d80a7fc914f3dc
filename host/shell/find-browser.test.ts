/*
 * Runs findBrowser with the platform given as macOS, on a throwaway home folder. makeMac writes
 * empty files where the apps would be, and a script named `plutil` that comes first on the PATH;
 * `find` turns the path that was found back into an app's name.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { findBrowser } from "./find-browser.js";

/** A Mac whose user has these browsers in his own folder, and opens links with one of them. */
function makeMac(apps: string[], forLinks: string) {
  const home = mkdtempSync(join(tmpdir(), "lumavane-mac-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const fileOf = (app: string) => join(home, "Applications", `${app}.app`, "Contents/MacOS", app);
  const write = (file: string, text: string) => {
    mkdirSync(dirname(file), { recursive: true });
    // The execute bit alone makes an empty file count as a browser, for findBrowser asks for
    // nothing else.
    writeFileSync(file, text, { mode: 0o755 });
  };
  for (const app of apps) write(fileOf(app), "");
  const handlers = [
    { LSHandlerURLScheme: "mailto", LSHandlerRoleAll: "com.apple.mail" },
    { LSHandlerURLScheme: "https", LSHandlerRoleAll: forLinks },
  ];
  // Fails unless LSHandlers is the second argument, as in `-extract LSHandlers`; the user's choice
  // would then count as unknown.
  write(join(home, "bin/plutil"), `#!/bin/sh\n[ "$2" = LSHandlers ] && echo '${JSON.stringify(handlers)}'\n`);
  return { env: { HOME: home, PATH: `${join(home, "bin")}:${process.env.PATH}` }, fileOf };
}

test.skipIf(process.platform === "win32")("on a Mac the browser that opens the user's links is taken last", () => {
  const find = (apps: string[], forLinks: string, before?: string) => {
    const { env, fileOf } = makeMac(apps, forLinks);
    const found = findBrowser(env, "darwin", before && fileOf(before));
    return apps.find((app) => fileOf(app) === found);
  };
  const both = ["Google Chrome", "Microsoft Edge"];
  expect(find(both, "com.google.chrome")).toBe("Microsoft Edge");
  expect(find(both, "com.microsoft.edgemac")).toBe("Google Chrome");
  // Safari isn't among the known ids, so nothing is put last and Chrome, the first in the list,
  // wins.
  expect(find(both, "com.apple.safari")).toBe("Google Chrome");
  expect(find(["Google Chrome"], "com.google.chrome")).toBe("Google Chrome");
  // What one browser has stored another one may not be able to read.
  expect(find(both, "com.google.chrome", "Google Chrome")).toBe("Google Chrome");
  // The browser used before is no longer installed, so it is passed over.
  expect(find(["Microsoft Edge"], "com.microsoft.edgemac", "Google Chrome")).toBe("Microsoft Edge");
});
