import { once } from "node:events";
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "playwright";
import type { Program } from "./program.ts";

interface Answer {
  id: number;
  error?: { message: string };
  result: {
    windowId: number;
    result: { value: unknown };
    exceptionDetails?: { exception?: { description?: string } };
  };
}

/**
 * Minimises the program's window while something is done. A page with playwright on it always counts as seen, so that
 * lets go of it: what `work` gets can evaluate, and nothing else. `program.page()` then gives the page anew.
 */
export async function whileHidden(program: Program, work: (page: Page) => Promise<void>): Promise<void> {
  const port = await program.letGo();
  const targets: { url: string; webSocketDebuggerUrl: string }[] = await (
    await fetch(`http://127.0.0.1:${port}/json`)
  ).json();
  const socket = new WebSocket(targets.find(({ url }) => url.startsWith("http://app."))?.webSocketDebuggerUrl ?? "");
  await once(socket, "open");
  let last = 0;
  const send = async (method: string, params: object = {}): Promise<Answer["result"]> => {
    last += 1;
    const asked = last;
    socket.send(JSON.stringify({ id: asked, method, params }));
    for (;;) {
      const [{ data }] = (await once(socket, "message")) as [MessageEvent<string>];
      const { id, error, result } = JSON.parse(data) as Answer;
      if (id === asked && error) throw new Error(`${method}: ${error.message}`);
      if (id === asked) return result;
    }
  };
  const evaluate = async (code: unknown, given?: unknown) => {
    // In a list JSON would make null of what isn't there.
    const list = Array.isArray(given) && `[${given.map((one) => JSON.stringify(one)).join()}]`;
    const expression = `(${code})(${list || JSON.stringify(given)})`;
    const answer = await send("Runtime.evaluate", { expression, awaitPromise: true, returnByValue: true });
    if (answer.exceptionDetails) throw new Error(answer.exceptionDetails.exception?.description);
    return answer.result.value;
  };
  const { windowId } = await send("Browser.getWindowForTarget");
  const setState = (windowState: string) => send("Browser.setWindowBounds", { windowId, bounds: { windowState } });
  const isHidden = () => evaluate(() => document.visibilityState === "hidden");
  try {
    // A window manager that has only just started may miss the first wish.
    for (let tries = 0; tries < 100 && !(await isHidden()); tries += 1) {
      await setState("minimized");
      await pause(100);
    }
    await work({ evaluate } as Page);
    if (!(await isHidden())) throw new Error("The window didn't stay hidden");
  } finally {
    await setState("normal");
    socket.close();
  }
}
