/*
 * Breaks one thing that the program needs at its start and checks what the user is told and
 * whether the program goes on or ends. Each test starts a program of its own, stops it, damages
 * its home folder and starts it again, so none depends on another.
 */
import { readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { Program, pressLast } from "../support/program.ts";

test("where its own folder can't be made, the program says so and starts", async () => {
  const program = await Program.start();
  try {
    await program.stop();
    const folder = join(program.home, ".lumavane");
    await rm(folder, { recursive: true });
    // An empty file takes the folder's place, so a folder can't be made under that name.
    await writeFile(folder, "");

    // Not awaited yet: the two boxes have to be answered first.
    const restarted = program.restart();
    for (const title of ["Skill 初始化失败", "Agent 会话目录初始化失败"]) {
      const box = await vi.waitFor(() => program.dialog(title), 20_000);
      expect(await box.innerText("body")).toContain("应用仍会继续启动");
      await pressLast(box.getByRole("button"));
    }
    expect(await (await restarted).evaluate(() => typeof window.lumavane)).toBe("object");
  } finally {
    await program.dispose();
  }
});

test("where its data folder can't be used, the program says why and ends", async () => {
  const program = await Program.start();
  try {
    await program.stop();
    const folder = join(program.home, ".config/lumavane");
    await rm(folder, { recursive: true });
    await writeFile(folder, "");

    // This start is meant to fail; without the catch, its rejection would go unhandled and fail
    // the run.
    program.restart().catch(() => {});
    const box = await vi.waitFor(() => program.dialog("lumavane 启动失败"), 60_000);
    expect(await box.innerText("body")).toContain(folder);
    await pressLast(box.getByRole("button"));
    expect(await program.ended()).toBe(1);
  } finally {
    await program.dispose();
  }
});

test("a browser that can't be reached is told of in a window of the system's own", async () => {
  const program = await Program.start();
  try {
    await program.stop();
    const commands = join(program.home, ".commands");
    // Writes small executable scripts. The one named zenity adds its arguments to a file, where
    // the test reads the message that the window was to show.
    const command = (name: string, script: string) =>
      writeFile(join(commands, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    await command("chromium", "exit 0");
    await command("zenity", `echo "$*" >> ${commands}/told`);
    expect(await program.startAgain()).toBe(1);
    expect(await readFile(join(commands, "told"), "utf8")).toMatch(/^--error .*lumavane 启动失败.*无法打开浏览器窗口/);
  } finally {
    await program.dispose();
  }
});
