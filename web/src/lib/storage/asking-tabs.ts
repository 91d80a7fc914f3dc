const ANSWER_MS = 500;

/**
 * Whose turn it is where pages have no locks, which is without HTTPS: the tabs ask one another. A tab asks with the
 * time at which it began, so that of two that begin together the first one goes on.
 */
export class AskingTabs {
  readonly #channel: BroadcastChannel;
  readonly #began = Date.now() + Math.random();
  #state: "asking" | "working" | "waiting" = "asking";
  #isAnswered = false;

  constructor(name: string) {
    this.#channel = new BroadcastChannel(name);
    this.#channel.onmessage = ({ data }) => {
      if (data === -this.#began) {
        this.#isAnswered = true;
        // The other tab was held up, and this one took the answer for missing.
        if (this.#state === "working") location.reload();
      } else if (this.#state === "working" || (this.#state === "asking" && data > this.#began)) {
        if (data > 0) this.#channel.postMessage(-data);
      }
    };
  }

  /** Whether another tab is at work. */
  async isTaken(): Promise<boolean> {
    this.#isAnswered = false;
    this.#channel.postMessage(this.#began);
    await new Promise((resolve) => setTimeout(resolve, ANSWER_MS));
    return this.#isAnswered;
  }

  async take(): Promise<boolean> {
    this.#state = (await this.isTaken()) ? "waiting" : "working";
    return this.#state === "working";
  }
}
