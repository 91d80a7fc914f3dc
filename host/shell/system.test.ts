import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { registerScheme } from "./system.ts";

const LINK = "ai.lumavane.desktop:/oauth/callback?code=%41&state=b c";

/** A home folder with an `xdg-mime` of its own, and a program in a folder with that name. */
function setUp(folderName: string) {
  const home = mkdtempSync(join(tmpdir(), "lumavane-scheme-"));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true });
  });
  vi.stubEnv("XDG_DATA_HOME", "");
  // The home comes first, so its xdg-mime is found before a real one.
  vi.stubEnv("PATH", `${home}:${process.env.PATH}`);
  const answerMime = (code: number) =>
    writeFileSync(join(home, "xdg-mime"), `#!/bin/sh\necho "$@" >> "${home}/asked"\nexit ${code}\n`, { mode: 0o755 });
  const folder = join(home, folderName);
  mkdirSync(folder);
  const program = join(folder, "program");
  writeFileSync(program, `#!/bin/sh\nprintf '%s\\n' "$0" "$@"\n`, { mode: 0o755 });
  return {
    program,
    answerMime,
    entry: join(home, ".local/share/applications/lumavane.desktop"),
    // Each call logs one line, and the last line break adds an empty piece: two calls split into
    // three, less one.
    asked: () => readFileSync(join(home, "asked"), "utf8").split("\n").length - 1,
    register: () => registerScheme("ai.lumavane.desktop", [program, "first"], home),
  };
}

// The second name has blanks, quotes and other special characters, which makes registerScheme
// start the program through a script.
test.skipIf(process.platform !== "linux").each(["plain", '我的 程序 100%u\'s $HOME \\ "a" `b`'])(
  "a link reaches a program in the folder %s, also by an opener that knows no quotes",
  async (folderName) => {
    const { program, answerMime, entry, asked, register } = setUp(folderName);
    answerMime(0);
    await register();
    await register();
    // The second call finds its files unchanged and returns before it asks the system.
    expect(asked()).toBe(1);
    const [, line = ""] = /^Exec=(.*)$/m.exec(readFileSync(entry, "utf8")) ?? [];
    // The link replaces %u only after the split, so its own blank doesn't divide it.
    const [command = "", ...args] = line.split(" ").map((part) => (part === "%u" ? LINK : part));
    // The program prints its path and arguments one to a line, so an argument that was split,
    // decoded or lost would show.
    expect(execFileSync(command, args, { encoding: "utf8" })).toBe(`${[program, "first", LINK].join("\n")}\n`);
  },
);

test.skipIf(process.platform !== "linux")("where the system refuses, the next start tries again", async () => {
  const { answerMime, entry, asked, register } = setUp("plain");
  answerMime(4);
  await expect(register()).rejects.toThrow("xdg-mime");
  // An entry left behind would match at the next start, and the system would not be asked again.
  expect(existsSync(entry)).toBe(false);
  answerMime(0);
  await register();
  expect([asked(), existsSync(entry)]).toEqual([2, true]);
});
