/** Openings and creations of conversations. Of several the newest counts; one that was overtaken ends in silence. */
export function createOperations() {
  let newest = 0;
  let underWay: Promise<unknown> | undefined;
  return {
    /** The work asks `isNewest` after each wait, and then touches nothing that is shown. */
    run<T>(work: (isNewest: () => boolean) => Promise<T>): Promise<T> {
      newest += 1;
      const number = newest;
      const result = work(() => newest === number);
      const ended = result.then(
        () => undefined,
        () => undefined,
      );
      underWay = ended;
      void ended.then(() => {
        if (underWay === ended) underWay = undefined;
      });
      return result;
    },
    /** Whatever is under way no longer counts. */
    overtake(): void {
      newest += 1;
    },
    async settled(): Promise<void> {
      while (underWay) await underWay;
    },
  };
}
