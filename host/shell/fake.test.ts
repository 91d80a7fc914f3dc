/*
 * Pins down what tests of other code rely on in the in-memory shell: the order of a quit and the
 * way values, errors and port messages travel between page and host.
 */
import { expect, test } from "vitest";
import { createFakeShell } from "./fake.ts";

const OPTIONS = { width: 1, height: 1, minWidth: 1, minHeight: 1, backgroundColor: "#000" };

test("a quit asks first, then closes the windows, then tears down, then ends", async () => {
  const shell = createFakeShell();
  const steps: string[] = [];
  let refuse: "quit" | "close" | null = "quit";
  shell.onBeforeQuit((cancel) => {
    steps.push("before");
    if (refuse === "quit") cancel();
  });
  shell.onAllWindowsClosed(() => steps.push("all closed"));
  shell.onWillQuit(async () => void steps.push("will"));
  const window = shell.createWindow(OPTIONS);
  window.onClose((cancel) => {
    steps.push("close");
    if (refuse === "close") cancel();
  });
  window.onClosed(() => steps.push("closed"));

  // The first quit stops at the question, the second at the window's refusal, and the third goes
  // through.
  shell.quit();
  refuse = "close";
  shell.quit();
  expect(shell.windowCount()).toBe(1);
  refuse = null;
  shell.quit();
  await shell.exited;
  // "all closed" is missing although its listener is registered: the windows closed because of a
  // quit.
  expect(steps).toEqual(["before", "before", "close", "before", "close", "closed", "will"]);
});

test("calls copy their values and carry the handler's own message", async () => {
  const shell = createFakeShell();
  const { page } = shell.createWindow(OPTIONS);
  shell.channels.handle("a:echo", (_event, value) => value);
  shell.channels.handle("a:fail", () => {
    throw new Error("没有权限");
  });
  // A copy by way of JSON would fail here, as it turns NaN into null and the bytes into a plain
  // object.
  const sent = { bytes: new Uint8Array([1, 2]), gap: undefined, not: Number.NaN };
  const received = await page.invoke("a:echo", sent);
  expect(received).toEqual(sent);
  expect(received).not.toBe(sent);
  // The anchors rule out any prefix before the handler's message.
  await expect(page.invoke("a:fail")).rejects.toThrow(/^没有权限$/);
  await expect(page.invoke("a:nobody")).rejects.toThrow("a:nobody");

  const port = page.pushWithPort("a:ask", { id: 1 });
  const answers: unknown[] = [];
  port.onMessage((answer) => answers.push(answer));
  page.portRequests[0]?.answer("yes");
  port.close();
  // Closing the host's end also silences the page's end, so this answer is dropped.
  page.portRequests[0]?.answer("too late");
  expect(answers).toEqual(["yes"]);
});
