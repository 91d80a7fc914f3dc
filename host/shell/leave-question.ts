import type { DevtoolsSession } from "./devtools.ts";

/**
 * The browser asks the page before it closes, and the host answers for the user. A navigation or a reload asks the same
 * question, but the browser tells of it first: by one event when the page began it, by another when the user did.
 */
export function answerLeaveQuestions(
  session: DevtoolsSession,
  isTop: (frameId: string) => boolean,
  mayClose: () => boolean,
  onStay: () => void,
  /** Settles when the host has got what the page sent as it was asked. */
  received: () => Promise<void>,
) {
  let leaving = false;
  let answered: Promise<unknown> = Promise.resolve();
  const mark = (value: boolean) => (event: { frameId?: string; frame?: { id: string } }) => {
    if (isTop(event.frameId ?? event.frame?.id ?? "")) leaving = value;
  };
  session.on("Page.frameRequestedNavigation", mark(true));
  session.on("Page.frameStartedNavigating", (event: { frameId: string; navigationType: string }) => {
    // A move within the document asks nothing and ends nowhere.
    if (!event.navigationType.toLowerCase().includes("samedocument")) mark(true)(event);
  });
  session.on("Page.frameNavigated", mark(false));
  session.on("Page.frameStoppedLoading", mark(false));
  session.on("Page.javascriptDialogOpening", ({ type }: { type: string }) => {
    if (type !== "beforeunload") return;
    const accept = leaving || mayClose();
    const ready = accept && !leaving ? received() : Promise.resolve();
    answered = ready.then(() => session.send("Page.handleJavaScriptDialog", { accept })).catch(() => {});
    if (!accept) void answered.then(onStay);
  });
  return {
    /** The page goes to another document, or loads its own again. */
    isLeaving: () => leaving,
    /** Settles when the browser has taken the last answer; before that it ignores a close. */
    settled: () => answered,
  };
}
