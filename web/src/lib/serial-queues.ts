/** Runs the operations on one key one after another; different keys run side by side. */
export class SerialQueues {
  /**
   * The end of the line for keys that still have work. A tail fulfils even when its action fails,
   * so the next action starts regardless.
   */
  #tails = new Map<string, Promise<unknown>>();
  #onIdle: (key: string) => void;

  constructor(onIdle: (key: string) => void = () => {}) {
    this.#onIdle = onIdle;
  }

  has(key: string): boolean {
    return this.#tails.has(key);
  }

  run<T>(key: string, action: () => Promise<T>): Promise<T> {
    const result = (this.#tails.get(key) ?? Promise.resolve()).then(action);
    const tail: Promise<void> = result.then(
      () => this.#settle(key, tail),
      () => this.#settle(key, tail),
    );
    this.#tails.set(key, tail);
    return result;
  }

  #settle(key: string, tail: Promise<void>): void {
    // A later `run` has already put its own tail here: the key is still busy and not yet idle.
    if (this.#tails.get(key) !== tail) return;
    this.#tails.delete(key);
    queueMicrotask(() => this.#onIdle(key));
  }
}
