import type { Devtools, DevtoolsSession } from "./devtools.ts";

const [R, S, F1, F5, REFRESH] = [82, 83, 112, 116, 168];

/**
 * Keys by the codes that the browser itself knows them by, in every layout. Its menu offers the same wherever there is
 * nothing to write into, to open, to copy or to save. F1 would open the browser's own help.
 * A document that is written anew loses its listeners, and what is written may keep all keys to itself: it has to find
 * them there again.
 */
const REFUSE = `{
  const onKey = (event) => {
    const isCommand = (event.ctrlKey || event.metaKey) && !event.altKey;
    if ([${F1}, ${F5}, ${REFRESH}, ...(isCommand ? [${R}, ${S}] : [])].includes(event.keyCode)) event.preventDefault();
  };
  const onMenu = (event) => {
    const { target } = event;
    const selection = getSelection();
    const isSelected =
      target.selectionEnd > target.selectionStart || (String(selection).trim() && selection.containsNode(target, true));
    const hasOwnMenu = target.closest?.(":read-write, a[href], img, video, audio, embed");
    if (!isSelected && !hasOwnMenu) event.preventDefault();
  };
  const refuse = () => {
    addEventListener("keydown", onKey, true);
    addEventListener("contextmenu", onMenu);
  };
  refuse();
  for (const name of ["open", "write", "writeln"]) {
    const change = Document.prototype[name];
    Document.prototype[name] = function (...given) {
      const answer = change.apply(this, given);
      refuse();
      return answer;
    };
  }
}`;

/**
 * Before the browser saves a page as a file, or loads it anew, it ends all its requests: what is being made would be
 * lost, though it is paid for. Frames with a process of their own have the keyboard to themselves.
 */
export async function keepRequests(devtools: Devtools, page: DevtoolsSession): Promise<void> {
  page.on("Target.attachedToTarget", ({ sessionId }: { sessionId: string }) => {
    keepRequests(devtools, devtools.session(sessionId)).catch(() => {});
  });
  page.on("Target.detachedFromTarget", ({ sessionId }: { sessionId: string }) => devtools.drop(sessionId));
  await Promise.all([
    page.send("Page.enable"),
    page.send("Page.addScriptToEvaluateOnNewDocument", { source: REFUSE, runImmediately: true }),
    page.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: false,
      flatten: true,
      filter: [{ type: "iframe" }],
    }),
  ]);
}
