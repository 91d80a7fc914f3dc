import { pause } from "../shared/clock.ts";
import { isWithoutRoom } from "./errors.ts";
import type { TaskServices } from "./services.ts";

/** With more than that a browser has other reasons to store nothing. */
const LITTLE = 1_000_000_000;
/** So much more makes another try worth it. */
const MORE = 20_000_000;
const LOOK_MS = 5_000;
/** By then it is tried again all the same, each time later. */
const RETRY_MS = 10 * 60_000;
const LATEST_RETRY_MS = 60 * 60_000;

type Services = Pick<TaskServices, "clock" | "freeSpace">;

/** Whether the disk has room for the result of one task. */
export class RoomForResult {
  readonly #services: Services;
  #found: number | undefined;
  #patience = RETRY_MS;

  constructor(services: Services) {
    this.#services = services;
  }

  /** The result has found too little, and there isn't more yet. */
  get isMissing(): boolean {
    return this.#found !== undefined;
  }

  /** Whether that is why a result couldn't be stored. */
  async wasTooLittle(error: unknown): Promise<boolean> {
    if (!isWithoutRoom(error)) return false;
    const free = (await this.#services.freeSpace()) ?? 0;
    if (free >= LITTLE) return false;
    this.#found = free;
    return true;
  }

  /** Waits until there is more. Where nobody tells, it can only be tried again. */
  async more(signal: AbortSignal): Promise<void> {
    const { clock, freeSpace } = this.#services;
    const enough = (this.#found ?? 0) + MORE;
    const until = clock.now() + this.#patience;
    this.#patience = Math.min(2 * this.#patience, LATEST_RETRY_MS);
    do await pause(clock, LOOK_MS, signal);
    while (!signal.aborted && clock.now() < until && ((await freeSpace()) ?? enough) < enough);
    if (!signal.aborted) this.#found = undefined;
  }
}
