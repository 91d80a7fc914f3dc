/*
 * Follows one program through its life: a second start, links from outside, closing, killing, a
 * hanging script and a crash. The tests share its profile and run in order, and some leave
 * something for a later one, such as a value in localStorage or a program that has already ended.
 * Closing is done through the window, and its outcome is read from the exit code that
 * program.ended() gives. Where Playwright has no call for something, such as window states and
 * crashes, a CDP session does it.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { CHROMIUM } from "../support/chromium.ts";
import { Program, pressLast } from "../support/program.ts";

let program: Program;
beforeAll(async () => {
  program = await Program.start();
});
afterAll(() => program.dispose());

/** As the user does it with the window's own button. */
const closeWindow = async () => (await program.page()).close({ runBeforeUnload: true });

test("a second start ends at once and brings the first window back to the front", async () => {
  const page = await program.page();
  // Two sessions are needed: the one of the page tells its target id, the one of the browser finds
  // and changes the window that holds this target.
  const browser = await page.context().browser()?.newBrowserCDPSession();
  const session = await page.context().newCDPSession(page);
  const { targetInfo } = await session.send("Target.getTargetInfo");
  const find = async () => browser?.send("Browser.getWindowForTarget", { targetId: targetInfo.targetId });
  const windowId = (await find())?.windowId ?? 0;
  const minimise = async () =>
    browser?.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "minimized" } });
  // A window manager that has only just started may miss the first wish.
  await expect
    .poll(() =>
      minimise()
        .then(find)
        .then((found) => found?.bounds.windowState),
    )
    .toBe("minimized");

  expect(await program.startAgain("--anything")).toBe(0);
  await expect.poll(async () => (await find())?.bounds.windowState).toBe("normal");
  // The second start may bring the window forward but not open another page in it.
  expect(page.context().pages()).toHaveLength(1);
});

test("a link that the system gives to the program's browser arrives in the user's own, which alone asks for it", async () => {
  const page = await program.page();
  // Collects what the link's server is asked for. It has to stay empty: neither the program's
  // browser nor its page may load the link, only pass it on.
  const asked: unknown[] = [];
  const server = createServer(({ url }, response) => response.end(asked.push(url))).listen(0, "127.0.0.1");
  await once(server, "listening");
  // The semicolon, "$(b)" and "--incognito" would mean something to a shell or as an option. The
  // link has to arrive with these characters unchanged.
  const link = `http://127.0.0.1:${(server.address() as AddressInfo).port}/once?--incognito;$(b)`;
  // macOS does so with all links; here a second process on the same profile hands them over.
  const profile = join(program.home, ".config/lumavane/browser");
  // The new process finds a browser running on the same profile, hands it the address and exits,
  // which is what this waits for.
  const give = (address: string) => {
    const flags = [`--user-data-dir=${profile}`, "--no-sandbox", address];
    const env = { ...process.env, DISPLAY: program.display.name };
    return once(spawn(CHROMIUM.executablePath ?? "", flags, { env, stdio: "ignore" }), "exit");
  };
  try {
    // A settings page and the program's own address come first. The list of links handed on must
    // hold neither of them.
    await give("chrome://settings/");
    await give(page.url());
    await give(link);
    await expect.poll(() => program.handedOn()).toEqual([link]);
    // What the page itself opens so goes nowhere.
    await page.evaluate((href) => {
      const anchor = Object.assign(document.createElement("a"), { href, textContent: "link", id: "link" });
      anchor.style.cssText = "position: fixed; inset: 0; z-index: 9999";
      document.body.append(anchor);
    }, link);
    await page.locator("#link").click({ modifiers: ["Control"] });
    // Left in place, it would cover the page for the tests that follow.
    await page.evaluate(() => document.querySelector("#link")?.remove());
    // That nothing is handed on can't be waited for as an event, so the test gives it half a
    // second to happen.
    await page.waitForTimeout(500);
    await expect.poll(() => page.context().pages()).toHaveLength(1);
    expect(await program.handedOn()).toEqual([link]);
    expect(asked).toEqual([]);
  } finally {
    server.close();
  }
});

test("what the page writes as it closes is there at the next start", async () => {
  const page = await program.page();
  await page.evaluate(async () => {
    // The test of the killed program reads this value again.
    localStorage.setItem("test:small", "kept");
    // The database is opened now because opening takes several turns of the event loop, which a
    // handler of a closing page doesn't get. There only the write itself has to start.
    const database = await new Promise<IDBDatabase>((resolve) => {
      const opening = indexedDB.open("test");
      opening.onupgradeneeded = () => opening.result.createObjectStore("records");
      opening.onsuccess = () => resolve(opening.result);
    });
    addEventListener("beforeunload", () => {
      database.transaction("records", "readwrite").objectStore("records").put(new Uint8Array(16_000_000), "large");
    });
  });
  await closeWindow();
  expect(await program.ended()).toBe(0);

  const reopened = await program.restart();
  const kept = await reopened.evaluate(async () => {
    const database = await new Promise<IDBDatabase>((resolve) => {
      // No store is created here on purpose. Had the database been lost, the transaction would
      // throw for want of "records" instead of reading from a new, empty one.
      const opening = indexedDB.open("test");
      opening.onsuccess = () => resolve(opening.result);
    });
    const reading = database.transaction("records").objectStore("records").get("large");
    await new Promise((resolve) => {
      reading.onsuccess = resolve;
    });
    return [localStorage.getItem("test:small"), reading.result?.length];
  });
  expect(kept).toEqual(["kept", 16_000_000]);
});

test("running tasks: the window closes only when the user says so", async () => {
  const page = await program.page();
  // The page tells its own number once, as it appears.
  await page.getByRole("button").first().waitFor();
  await page.evaluate(async () => {
    window.lumavane?.tasks.setActiveCount(2);
    // Its answer comes after the count has arrived.
    await window.lumavane?.appRelease.getState();
  });
  await closeWindow();
  const question = await program.dialog("生成任务仍在进行");
  expect(await question.innerText("p")).toContain("2 个生成任务");
  await pressLast(question.getByRole("button", { name: "取消" }));
  await expect.poll(() => page.context().pages().length).toBe(1);
  // An answer from the page also shows that it is still running after the user cancelled.
  expect(await page.evaluate(() => document.readyState)).toBe("complete");

  await closeWindow();
  await pressLast((await program.dialog("生成任务仍在进行")).getByRole("button", { name: "仍然退出" }));
  expect(await program.ended()).toBe(0);
});

test("a killed program starts again at once", async () => {
  // The test before ended the program, so it has to run again before it can be killed.
  await program.restart();
  await program.kill();
  const page = await program.restart();
  expect(await page.evaluate(() => localStorage.getItem("test:small"))).toBe("kept");
});

test("a page whose script hangs is ended when the user closes its window", async () => {
  const page = await program.page();
  // From then on another process tells the host of the window's X.
  await expect.poll(() => page.frames().at(1)?.url()).toMatch(/^http/);
  await page.frames().at(1)?.waitForLoadState();
  // This evaluate never finishes and rejects once the page is gone. It is therefore not awaited,
  // and its rejection is caught so that it doesn't fail the run.
  page
    .evaluate(() => {
      for (;;);
    })
    .catch(() => {});
  await closeWindow();
  expect(await program.ended()).toBe(0);
  await program.restart();
});

test("a page that has crashed is loaded again; one that crashes again at once doesn't keep the program from ending", async () => {
  const page = await program.page();
  const session = await page.context().newCDPSession(page);
  // Both domains have to be enabled, as CDP sends the events of a crash and of a finished load
  // only then.
  await Promise.all([session.send("Page.enable"), session.send("Inspector.enable")]);
  const crash = async () => {
    // The listener comes before the command, or the event could be missed. The command itself may
    // get no answer from a page that has crashed, so only the event is awaited.
    const crashed = new Promise((resolve) => session.once("Inspector.targetCrashed", resolve));
    session.send("Page.crash").catch(() => {});
    await crashed;
  };
  // Registered before the first crash, so that the load that follows can't slip by.
  const loaded = new Promise((resolve) => session.once("Page.loadEventFired", resolve));
  await crash();
  await loaded;
  await crash();
  expect(await program.stop()).toBe(0);
});
