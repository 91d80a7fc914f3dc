const NAME = "lumavane:page";
/** A page that is loaded anew gives its turn back only a moment after the new one has begun. */
const PATIENCE_MS = 1000;

/** The program has one page, and the workers of a page write for it. */
const locks = globalThis.document && !window.lumavane ? navigator.locks : undefined;

/** Settles when no other tab is at work, and keeps further ones waiting until this page ends. */
export const nextTurn = new Promise<void>((resolve) => {
  if (!locks) return resolve();
  const untilPageEnds = new Promise<never>(() => {});
  const held = locks.request(NAME, () => {
    resolve();
    return untilPageEnds;
  });
  // Where no turns can be taken, each page is at work.
  held.catch(() => resolve());
});

async function isTaken(): Promise<boolean> {
  await new Promise((resolve) => setTimeout(resolve, PATIENCE_MS));
  const { pending = [] } = (await locks?.query()) ?? {};
  if (pending.some(({ name }) => name === NAME)) return true;
  await nextTurn;
  return false;
}

/**
 * Whether this page may work. Two tabs of the web site would each write over what the other one did, so that only the
 * first does. A later one never does: what it has read is old by the time the first is gone.
 */
export const isOurTurn: Promise<boolean> = Promise.race([
  nextTurn.then(() => true),
  ...(locks ? [isTaken().then((taken) => !taken)] : []),
]);
