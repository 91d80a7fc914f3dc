/** A page that is being loaded anew gives its turn back only a moment after the new one has begun. */
const PATIENCE_MS = 1000;

export interface WritingTurn {
  isOurs(): boolean;
  /** Settles when the turn is ours, or when it is clear that another page keeps it. */
  settled: Promise<void>;
}

/**
 * Two tabs of the web site would each write over what the other one did, so that only one of them writes: the first,
 * and after it the next. The program has one page and needs no turns.
 */
export function takeWritingTurn(): WritingTurn {
  const locks = globalThis.window?.lumavane ? undefined : globalThis.navigator?.locks;
  if (!locks || !globalThis.indexedDB) return { isOurs: () => true, settled: Promise.resolve() };
  let isOurs = false;
  const settled = new Promise<void>((resolve) => {
    const take = () => {
      isOurs = true;
      resolve();
    };
    const untilPageEnds = new Promise<never>(() => {});
    locks
      .request("lumavane:projects", () => {
        take();
        return untilPageEnds;
      })
      // Where turns can't be taken, each page writes.
      .catch(take);
    setTimeout(resolve, PATIENCE_MS);
  });
  return { isOurs: () => isOurs, settled };
}
