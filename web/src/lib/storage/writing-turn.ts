import { AskingTabs } from "./asking-tabs.ts";

const NAME = "lumavane:page";
const PATIENCE_MS = 1000;
const pause = () => new Promise((resolve) => setTimeout(resolve, PATIENCE_MS));
const isTurn = ({ name }: LockInfo) => name === NAME;

/** The program has one page, and the workers of a page write for it. */
const isSite = globalThis.document !== undefined && !window.lumavane;
const locks = isSite ? navigator.locks : undefined;
const tabs = isSite && !locks ? new AskingTabs(NAME) : undefined;

async function takeTurn(manager: LockManager): Promise<boolean> {
  const giveUp = new AbortController();
  const untilPageEnds = new Promise<never>(() => {});
  const taken = new Promise<boolean>((resolve) => {
    const take = () => {
      resolve(true);
      return untilPageEnds;
    };
    // Where no turns can be taken, each page is at work.
    manager.request(NAME, { signal: giveUp.signal }, take).catch(() => resolve(!giveUp.signal.aborted));
  });
  // A page that is loaded anew gives its turn back only a moment after the new one has begun.
  void pause()
    .then(() => manager.query())
    .then(({ pending = [] }) => pending.some(isTurn) && giveUp.abort());
  return taken;
}

/**
 * Whether this page may work. Two tabs of the web site would each write over what the other one did, so that only the
 * first does. A later one never does: what it has read is old by the time the first is gone.
 */
export const isOurTurn: Promise<boolean> = locks ? takeTurn(locks) : (tabs?.take() ?? Promise.resolve(true));

/** Settles when the user looks at this page and no other is at work any more. */
export async function otherTabEnded(): Promise<void> {
  for (;;) {
    await pause();
    if (document.hidden) continue;
    const { held = [] } = (await locks?.query()) ?? {};
    if (!held.some(isTurn) && !(await tabs?.isTaken())) return;
  }
}
