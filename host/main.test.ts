/*
 * Starts the whole host on a fake shell and acts on it as a user, a page or the system would. Most
 * tests go through start, which hands back the first window and its page; those that expect no
 * window, or replace parts of the shell first, call startHost themselves. Closing is asynchronous,
 * so tests wait for settled before they look at questions or windows, and for shell.exited where
 * the program has to end.
 */
import { existsSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { HostProcess } from "./context.ts";
import { startHost } from "./main.ts";
import { createFakeShell, type FakeShellOptions } from "./shell/fake.ts";

interface Start extends FakeShellOptions {
  env?: Record<string, string>;
  platform?: NodeJS.Platform;
  home?: string;
}

/**
 * Makes a fresh home folder unless one is given, so runs share no files. Throws when no window
 * opened, which is why a start that should fail can't use it.
 */
async function start({ env = {}, platform = "linux", home, ...options }: Start = {}) {
  const shell = createFakeShell(options);
  const system: HostProcess = { env, platform };
  const folder = home ?? mkdtempSync(join(tmpdir(), "host-"));
  await startHost(shell, system, folder);
  const window = shell.windows[0];
  if (!window) throw new Error("no window opened");
  return { shell, system, window, page: window.page, home: folder };
}

/**
 * One turn of the timer queue: promise chains that need no further timer or outside answer have
 * run by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 0));

test("a packaged start opens one window on the program's own page, with its rules and its channels", async () => {
  const { shell, page, window, home } = await start({
    platform: "darwin",
    env: { LUMAVANE_WEB_URL: "https://web.test", DOCS_URL: "https://docs.test/guide" },
  });
  expect(page.url()).toBe("http://app.lumavane.localhost/");
  expect(shell.schemes).toEqual(["ai.lumavane.desktop"]);
  expect(existsSync(join(home, ".lumavane", "agent-sessions"))).toBe(true);
  expect(["fullscreen", "persistent-storage", "camera", "clipboard-read"].map(shell.allows)).toEqual([
    true,
    true,
    false,
    false,
  ]);

  expect(page.navigate("https://elsewhere.test/")).toBe(false);
  // Only origins count: DOCS_URL names /guide, yet the root of docs.test opens too. The third
  // address belongs to no configured origin and is dropped.
  for (const url of ["https://web.test/account", "https://docs.test/", "https://elsewhere.test/"]) window.open(url);
  expect(shell.external).toEqual(["https://web.test/account", "https://docs.test/"]);

  expect(await page.invoke("account:get-state")).toEqual({ state: "signed-out" });
  expect(await page.invoke("app-release:get-state")).toEqual({ status: "idle", policy: null, checkedAt: null });
  await expect(page.invoke("no:such-channel")).rejects.toThrow();
  // Once the window is destroyed its page has no owner entry, so the door refuses the same call
  // that it answered above.
  window.close();
  await settled();
  await expect(page.invoke("account:get-state")).rejects.toThrow("untrusted_ipc_sender");
});

test("a development run shows the development server and registers nothing with the system", async () => {
  const { shell, page } = await start({ packaged: false, env: { LUMAVANE_RENDERER_URL: "http://localhost:5173/" } });
  expect(page.url()).toBe("http://localhost:5173/");
  expect(shell.schemes).toEqual([]);
  expect(page.navigate("http://localhost:5173/canvas/x")).toBe(true);
});

test("without tasks the window closes at once and the program ends", async () => {
  const { shell, window } = await start();
  window.close();
  await shell.exited;
  expect(shell.questions).toHaveLength(0);
});

test("with tasks one question is asked for every wish to close, and a quit asked meanwhile wins", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { shell, window, page } = await start({ platform: "darwin" });
  // A fraction is cut off: the question further down speaks of 2 tasks.
  page.send("tasks:set-active-count", 2.7);
  // No answer is set yet, so showing the question fails. The window still exists, so the guard
  // passes the failure on, and the coordinator logs it and closes nothing.
  window.close();
  await settled();
  expect(window.isDestroyed(), "a question that can't be shown is no yes").toBe(false);

  // Keeps each question open until the test picks a button: 0 is cancel, 1 is quit.
  const answers: ((button: number) => void)[] = [];
  shell.answer = () => new Promise((resolve) => answers.push(resolve));
  window.close();
  await settled();
  expect(shell.questions.at(-1)).toMatchObject({ parent: window, options: { title: "生成任务仍在进行", cancelId: 0 } });
  expect(shell.questions.at(-1)?.options.message).toContain("当前有 2 个");
  answers.pop()?.(0);
  await settled();
  expect(window.isDestroyed()).toBe(false);

  // Both wishes come while one question is open, so they share it and its answer.
  window.close();
  shell.quit();
  await settled();
  expect(answers).toHaveLength(1);
  answers.pop()?.(1);
  await settled();
  // After the yes, the page is told to quit and the count is looked at every 100 ms, up to 100
  // times, so about 10 seconds at most. It is still 2 here, so the window stays.
  expect(page.pushes.at(-1)?.channel).toBe("tasks:quit");
  expect(window.isDestroyed(), "an order may just be on its way").toBe(false);
  // Zero ends the waiting at the next look.
  page.send("tasks:set-active-count", 0);
  await shell.exited;
  // The one that failed, the one that was cancelled and the one that was shared.
  expect(shell.questions).toHaveLength(3);
  vi.restoreAllMocks();
});

test("a page that is known to hang isn't waited for", async () => {
  const { shell, window, page } = await start();
  shell.answer = () => 1;
  page.send("tasks:set-active-count", 1);
  // For a hanging page the guard skips both the push and the wait. Otherwise the count of 1 would
  // hold the window far longer than one turn.
  window.hang();
  window.close();
  await settled();
  expect(window.isDestroyed()).toBe(true);
  await shell.exited;
});

test("the question about running tasks speaks the language that the user has chosen last", async () => {
  const { shell, window, page } = await start();
  const choose = (text: string) => {
    const settings = { "lumavane:locale": { number: 1, text } };
    // Stores the settings as the page does. They are read anew for every question, so a change
    // counts without a new window.
    return page.invoke("text-copies:keep", "settings", Buffer.from(JSON.stringify(settings)));
  };
  // Cancel keeps the window open for the second language.
  shell.answer = async () => 0;
  page.send("tasks:set-active-count", 1);
  for (const [language, title] of [
    ["en-US", "Still generating"],
    ["zh-CN", "生成任务仍在进行"],
  ] as const) {
    await choose(language);
    window.close();
    await settled();
    expect(shell.questions.at(-1)?.options.title).toBe(title);
  }
});

test("a question that goes with its window, as when the browser ends, doesn't keep the program", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  // Cancel and a failure end alike here: the window is already gone when the answer comes, so the
  // guard lets the close go on.
  for (const answer of [() => 0, () => Promise.reject(new Error("The browser has closed"))]) {
    const { shell, window, page } = await start();
    page.send("tasks:set-active-count", 1);
    shell.answer = async () => {
      await settled();
      window.lose();
      return answer();
    };
    window.close();
    await shell.exited;
  }
  vi.restoreAllMocks();
});

test("task counts are forgotten with the document that reported them", async () => {
  const { shell, window, page } = await start({ platform: "darwin" });
  shell.answer = () => 0;
  // Tells whether a close raised a question, by comparing the number before and after. Button 0
  // keeps the window whenever one was asked.
  const asks = async () => {
    const before = shell.questions.length;
    window.close();
    await settled();
    return shell.questions.length > before;
  };
  page.send("tasks:set-active-count", 3);
  // Moving within the document keeps the count of 3, so the close is questioned.
  page.navigateInPlace("http://app.lumavane.localhost/#/canvas");
  expect(await asks()).toBe(true);
  // The crash forgets the 3, but the page stays registered and can report a new count.
  page.crash();
  page.send("tasks:set-active-count", 1);
  expect(await asks()).toBe(true);
  // A reload is a new document, so the count of 1 is gone and the window closes unasked.
  page.reload();
  expect(await asks()).toBe(false);
  expect(window.isDestroyed()).toBe(true);

  shell.activate();
  const next = shell.windows[1];
  next?.page.send("tasks:set-active-count", 1);
  next?.close();
  await settled();
  // Two from the first window and one from the second, whose close isn't treated as already
  // agreed.
  expect(shell.questions, "a new window asks again").toHaveLength(3);
});

test("a key store that waits for its password holds neither the window nor the end", async () => {
  const home = mkdtempSync(join(tmpdir(), "host-"));
  // A stored session gives the restore something to decrypt, which leads it to the key store.
  writeFileSync(join(home, "lumavane-auth-session.json"), JSON.stringify({ version: 1, ciphertext: "" }));
  const shell = createFakeShell({ userDataDir: home, fetch: () => new Promise(() => {}) });
  const asked = vi.fn();
  // The promise calls asked at once, which records the call, and nothing ever resolves it. The
  // fetch above hangs in the same way.
  shell.secrets.available = () => new Promise(asked);
  const address = "https://cloud.test";
  const env = { LUMAVANE_CLOUD_URL: address, LUMAVANE_WEB_URL: address, LUMAVANE_GATEWAY_URL: address };
  await startHost(shell, { env, platform: "linux" }, home);
  await vi.waitFor(() => expect(asked).toHaveBeenCalled());
  expect(await shell.windows[0]?.page.invoke("account:get-state")).toEqual({ state: "loading" });
  // Signing out has to remove the stored file even though the restore is still stuck.
  await shell.windows[0]?.page.invoke("account:sign-out");
  expect(existsSync(join(home, "lumavane-auth-session.json"))).toBe(false);
  shell.quit();
  await shell.exited;
});

test("a second start ends at once; the first one comes to the front", async () => {
  const second = createFakeShell({ taken: true });
  await startHost(second, { env: {}, platform: "linux" });
  await second.exited;
  expect(second.windows).toHaveLength(0);

  const { shell, window } = await start();
  window.minimize();
  shell.secondInstance(["program"]);
  // Restored first, then focused exactly once.
  expect([window.isMinimized(), window.focused]).toEqual([false, 1]);
});

test("without its session folder the program says so and starts; when a step fails it says so and ends", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const home = mkdtempSync(join(tmpdir(), "host-"));
  // A plain file where the folder should be makes every attempt to create something below it fail.
  writeFileSync(join(home, ".lumavane"), "");
  const { shell } = await start({ home });
  expect(shell.errorBoxes).toEqual([
    { title: "Skill 初始化失败", text: expect.stringContaining("应用仍会继续启动") },
    { title: "Agent 会话目录初始化失败", text: expect.stringContaining("应用仍会继续启动") },
  ]);

  const broken = createFakeShell();
  // Opening the window is a step the program can't do without: the error's own text goes into the
  // box and the exit code becomes 1.
  broken.createWindow = () => {
    throw new Error("no browser");
  };
  const system: HostProcess = { env: {}, platform: "linux" };
  await startHost(broken, system, mkdtempSync(join(tmpdir(), "host-")));
  await broken.exited;
  expect(system.exitCode).toBe(1);
  expect(broken.errorBoxes).toEqual([{ title: expect.any(String), text: "no browser" }]);
  vi.restoreAllMocks();
});
