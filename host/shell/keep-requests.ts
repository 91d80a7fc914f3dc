import type { Devtools, DevtoolsSession } from "./devtools.ts";

const [R, S, F1, F5, REFRESH] = [82, 83, 112, 116, 168];

/**
 * Keys by the codes that the browser itself knows them by, in every layout. Its menu offers the same wherever there is
 * nothing to write into, to open, to copy or to save. F1 would open the browser's own help.
 */
const REFUSE = `addEventListener("keydown", (event) => {
  const isCommand = (event.ctrlKey || event.metaKey) && !event.altKey;
  if ([${F1}, ${F5}, ${REFRESH}, ...(isCommand ? [${R}, ${S}] : [])].includes(event.keyCode)) event.preventDefault();
}, true);
addEventListener("contextmenu", (event) => {
  const { target } = event;
  const selection = getSelection();
  const isSelected =
    target.selectionEnd > target.selectionStart || (String(selection).trim() && selection.containsNode(target, true));
  const hasOwnMenu = target.closest?.(":read-write, a[href], img, video, audio, embed");
  if (!isSelected && !hasOwnMenu) event.preventDefault();
});`;
/** What is written into a document anew may keep all keys to itself: it has to find these listeners there. */
const REFUSE_FIRST = `{
  const refuse = () => { ${REFUSE} };
  refuse();
  const { open } = Document.prototype;
  Document.prototype.open = function (...given) {
    const opened = open.apply(this, given);
    refuse();
    return opened;
  };
}`;

/**
 * A frame that shares the page's process is reached only through a world of its own. By its name the browser finds it
 * again: it would make another each time, and some frames are written anew with each letter.
 */
async function refuseIn(page: DevtoolsSession, frameId: string): Promise<void> {
  const world = { frameId, worldName: "keys" };
  const { executionContextId } = await page.send<{ executionContextId: number }>("Page.createIsolatedWorld", world);
  await page.send("Runtime.evaluate", { expression: REFUSE, contextId: executionContextId });
}

/**
 * Before the browser saves a page as a file, or loads it anew, it ends all its requests: what is being made would be
 * lost, though it is paid for. Frames with a process of their own have the keyboard to themselves.
 */
export async function keepRequests(devtools: Devtools, page: DevtoolsSession): Promise<void> {
  page.on("Target.attachedToTarget", ({ sessionId }: { sessionId: string }) => {
    keepRequests(devtools, devtools.session(sessionId)).catch(() => {});
  });
  page.on("Target.detachedFromTarget", ({ sessionId }: { sessionId: string }) => devtools.drop(sessionId));
  // What is written into a document anew has no listeners.
  page.on("Page.documentOpened", ({ frame }: { frame: { id: string } }) => {
    refuseIn(page, frame.id).catch(() => {});
  });
  await Promise.all([
    page.send("Page.enable"),
    page.send("Page.addScriptToEvaluateOnNewDocument", { source: REFUSE_FIRST, runImmediately: true }),
    page.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: false,
      flatten: true,
      filter: [{ type: "iframe" }],
    }),
  ]);
}
