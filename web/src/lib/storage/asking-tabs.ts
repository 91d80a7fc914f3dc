const ANSWER_MS = 500;
const half = () => new Promise((resolve) => setTimeout(resolve, ANSWER_MS / 2));
/** A tab that hears a question only so much later was asleep. */
const ASLEEP_MS = 10_000;

/** Tabs are known by the time at which they began. */
interface Question {
  from: number;
  asked: number;
}
interface Answer {
  to: number;
}
/** What a tab says to whoever asks when it was opened before the site was updated. */
const OLD_ANSWER = "here";

/** Whoever would lose something by it keeps the page from being left, as when the user leaves it. */
function loadAnew(): void {
  if (dispatchEvent(new Event("beforeunload", { cancelable: true }))) location.reload();
}

/**
 * Whose turn it is where pages have no locks, which is without HTTPS: the tabs ask one another. The one at work answers.
 * Of two that ask together, the one that began first goes on.
 */
export class AskingTabs {
  readonly #channel: BroadcastChannel;
  readonly #began = Date.now() + Math.random();
  #state: "asking" | "working" | "waiting" = "asking";
  #isAnswered = false;

  constructor(name: string) {
    this.#channel = new BroadcastChannel(name);
    this.#channel.onmessage = ({ data }) => {
      if (data.from) this.#answer(data);
      else if (data === OLD_ANSWER) this.#isAnswered = true;
      else if (data.to === this.#began) {
        this.#isAnswered = true;
        // The tab at work was held up when this one asked. Here next to nothing has been done since.
        if (this.#state === "working") loadAnew();
      }
    };
  }

  #answer({ from, asked }: Question): void {
    if (this.#state === "waiting" || (this.#state === "asking" && from < this.#began)) return;
    // Whoever asked has long been at work, and what this tab knows is old.
    if (Date.now() - asked > ASLEEP_MS) loadAnew();
    else this.#channel.postMessage({ to: from } satisfies Answer);
  }

  /** Whether another tab is at work. */
  async isTaken(): Promise<boolean> {
    this.#isAnswered = false;
    this.#channel.postMessage({ from: this.#began, asked: Date.now() } satisfies Question);
    await half();
    // A page that is still starting may not have got to its answer.
    if (!this.#isAnswered) await half();
    return this.#isAnswered;
  }

  async take(): Promise<boolean> {
    this.#state = (await this.isTaken()) ? "waiting" : "working";
    return this.#state === "working";
  }
}
