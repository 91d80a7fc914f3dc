/*
 * Checks which shell is chosen for the agent's commands and that the model hears of it. The first
 * test feeds the search a made-up environment and file list, so it runs on any system; the second
 * sends a prompt through a real registry and looks at the request that reached the test model.
 */
import { expect, test } from "vitest";
import { findCommandShell } from "./command-shell.ts";
import { CANVAS, removeHome, startModel, startRegistry, temporaryHome } from "./sessions/test-agent.ts";

test("on Windows commands go to the bash that is there for this user, else to the system's own shell", () => {
  // PATH holds two folders that must be skipped, and one with a closing backslash that must be
  // trimmed to give the path in onPath.
  const env = {
    ProgramFiles: "C:\\Program Files",
    LOCALAPPDATA: "C:\\Users\\me\\AppData\\Local",
    PATH: "C:\\Windows\\System32;C:\\msys64\\usr\\bin\\;C:\\Users\\me\\AppData\\Local\\Microsoft\\WindowsApps",
  };
  const find = (...files: string[]) => findCommandShell("win32", env, (path) => files.includes(path));
  const forAll = "C:\\Program Files\\Git\\bin\\bash.exe";
  const ownGit = "C:\\Users\\me\\AppData\\Local\\Programs\\Git\\bin\\bash.exe";
  const onPath = "C:\\msys64\\usr\\bin\\bash.exe";
  const linux = "C:\\Windows\\System32\\bash.exe";
  // Each line takes away the winner of the line before, which proves the order: for all users, for
  // this user, then PATH.
  expect(find(linux, onPath, ownGit, forAll)).toEqual({ kind: "bash", path: forAll });
  expect(find(linux, onPath, ownGit)).toEqual({ kind: "bash", path: ownGit });
  expect(find(linux, onPath)).toEqual({ kind: "bash", path: onPath });
  // The system's own bash exists here and still must not be chosen.
  expect(find(linux)).toEqual({ kind: "powershell" });
  expect(findCommandShell("linux", env, () => false)).toEqual({ kind: "bash" });
});

test("the model is told which shell runs its commands", async () => {
  const home = await temporaryHome();
  const model = await startModel({ say: "Hello" });
  const { registry } = startRegistry(home, { shell: { kind: "powershell" } });
  try {
    registry.setModelConfig(model.config);
    const { sessionId } = await registry.createSession({ scope: CANVAS, workspacePath: home });
    await registry.prompt(sessionId, "Hello");
    // The name stays "bash" even for PowerShell; only the description tells them apart.
    const tool = { name: "bash", description: expect.stringContaining("PowerShell") };
    expect(model.requests.at(-1)?.body).toMatchObject({
      tools: expect.arrayContaining([expect.objectContaining({ function: expect.objectContaining(tool) })]),
    });
  } finally {
    // The registry goes first, as its sessions use both the model and the folder.
    await registry.dispose();
    await Promise.all([model.close(), removeHome(home)]);
  }
});
