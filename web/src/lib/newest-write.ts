/**
 * Writes what is there when its turn comes, one write after another: all who ask while one is under way share the next.
 * What it gives settles when everything is written that stood there when it was asked for.
 */
export function newestWrite(write: () => Promise<void>): () => Promise<void> {
  let last: Promise<void> = Promise.resolve();
  let next: Promise<void> | undefined;
  return () => {
    next ??= last
      .catch(() => {})
      .then(() => {
        next = undefined;
        last = write();
        return last;
      });
    return next;
  };
}
