import { messageOf } from "../../lib/message-of.ts";
import { SerialQueues } from "../../lib/serial-queues.ts";
import type { KeyValueStore } from "../../lib/storage/database.ts";
import type { ProvisionalLease } from "../../types/media.ts";
import type { RemoteTaskRunContext } from "../../types/remote-task.ts";
import { dropObjectUrl, makeObjectUrl } from "./object-urls.ts";
import { assertRunning, type RunContext } from "./run-context.ts";

/** A blob that was stored for a remote task could not be taken away again after another failure. */
export class RemoteMediaCleanupError extends Error {
  override name = "RemoteMediaCleanupError";
}

/** A stored medium stays this long without a reference: whoever stored it may still be about to place it. */
const PLACING_TIME = 10 * 60_000;

export interface StoreOptions<Measured> {
  context: RunContext;
  /** Leased blobs survive every clean-up until they are released or discarded. */
  leased: boolean;
  measure(url: string): Promise<Measured>;
}

export interface StoredBlob<Measured> {
  url: string;
  storageKey: string;
  provisionalLease?: ProvisionalLease;
  measured: Measured;
}

/**
 * Blobs of the page's database with one object URL each. Every store under a key raises the key's generation,
 * and whatever takes a blob away first looks whether it is still the one that it saw.
 */
export class KeyedBlobStore {
  #blobs: KeyValueStore<Blob>;
  #label: string;
  #now: () => number;
  #urls = new Map<string, string>();
  #generations = new Map<string, number>();
  #leases = new Map<string, number>();
  #failedCleanups = new Map<string, number>();
  #unplaced = new Map<string, number>();
  #queues = new SerialQueues((key) => this.#forget(key));

  constructor(blobs: KeyValueStore<Blob>, label: string, now: () => number = Date.now) {
    this.#blobs = blobs;
    this.#label = label;
    this.#now = now;
  }

  async store<M>(storageKey: string, blob: Blob, options: StoreOptions<M>): Promise<StoredBlob<M>> {
    const { context, leased, measure } = options;
    const generation = this.#raise(storageKey);
    const url = makeObjectUrl(blob);
    try {
      assertRunning(context);
      await this.#queues.run(storageKey, async () => {
        await this.#blobs.set(storageKey, blob);
        this.#unplaced.set(storageKey, this.#now());
        if (leased && this.#isCurrent(storageKey, generation)) this.#leases.set(storageKey, generation);
      });
      assertRunning(context);
      const measured = await measure(url);
      assertRunning(context);
      this.#cacheUrl(storageKey, url);
      return { url, storageKey, measured, ...(leased && { provisionalLease: { storageKey, generation } }) };
    } catch (error) {
      dropObjectUrl(url);
      try {
        await this.#queues.run(storageKey, () => this.#remove(storageKey, generation));
      } catch (failure) {
        if (!leased) throw error;
        throw new RemoteMediaCleanupError(
          `${messageOf(error)}; provisional ${this.#label} cleanup failed: ${messageOf(failure)}`,
          { cause: error },
        );
      }
      throw error;
    }
  }

  /** Stores under a key that the caller chose, for later: no address holds its bytes. */
  async keep(key: string, blob: Blob): Promise<void> {
    const generation = this.#raise(key);
    await this.#queues.run(key, async () => {
      try {
        await this.#blobs.set(key, blob);
        this.#unplaced.set(key, this.#now());
      } catch (error) {
        this.#failedCleanups.set(key, generation);
        throw error;
      }
    });
  }

  /** The same for what is shown at once: answers a new object URL. */
  async set(key: string, blob: Blob): Promise<string> {
    await this.keep(key, blob);
    return this.#cacheUrl(key, makeObjectUrl(blob));
  }

  async get(key: string): Promise<Blob | null> {
    return (await this.#blobs.get(key)) ?? null;
  }

  async resolveUrl(key: string | undefined, fallback = ""): Promise<string> {
    if (!key) return fallback;
    const cached = this.#urls.get(key);
    if (cached) return cached;
    const generation = this.#generation(key);
    const blob = await this.#blobs.get(key);
    if (!blob) return fallback;
    // Another reader, or a newer blob, may have come first.
    const known = this.#urls.get(key);
    if (known) return known;
    return this.#isCurrent(key, generation) ? this.#cacheUrl(key, makeObjectUrl(blob)) : this.resolveUrl(key, fallback);
  }

  /** Claims a leased blob: it becomes an ordinary stored one. */
  release(lease: ProvisionalLease | undefined): void {
    if (lease && this.#leases.get(lease.storageKey) === lease.generation) {
      this.#leases.delete(lease.storageKey);
      this.#unplaced.set(lease.storageKey, this.#now());
    }
  }

  /** Takes a leased blob away, unless it was released or stored again. */
  async discard({ storageKey, generation }: ProvisionalLease): Promise<void> {
    await this.#queues.run(storageKey, async () => {
      if (this.#leases.get(storageKey) === generation) await this.#remove(storageKey, generation);
    });
  }

  async delete(keys: readonly string[]): Promise<void> {
    await settleAll([...new Set(keys)], async (key) => {
      const generation = this.#generation(key);
      await this.#queues.run(key, () => this.#remove(key, generation));
    });
  }

  /** Tries again what could not be taken away before, unless something refers to it by now. */
  async retryFailedCleanups(context: RemoteTaskRunContext): Promise<void> {
    for (const [key, generation] of [...this.#failedCleanups]) {
      assertRunning(context);
      if (this.#failedCleanups.get(key) !== generation) continue;
      await this.#queues.run(key, async () => {
        assertRunning(context);
        const marked = this.#failedCleanups.get(key) === generation;
        if (!marked || !this.#isCurrent(key, generation) || this.#leases.get(key) === generation) return;
        if (context.isStorageKeyReferenced(key)) this.#failedCleanups.delete(key);
        else await this.#remove(key, generation);
      });
    }
  }

  /** Deletes every blob that `collect` doesn't name, asking once more right before each deletion. */
  async cleanup(collect: () => Promise<ReadonlySet<string>>): Promise<void> {
    // Deletions that begin together share one look at the references: each look walks through all projects.
    let look: Promise<ReadonlySet<string>> | undefined;
    const referenced = () => {
      look ??= collect().finally(() => {
        look = undefined;
      });
      return look;
    };
    const known = await referenced();
    const unused: [string, number][] = [];
    for (const key of await this.#blobs.keys()) {
      if (known.has(key)) this.#unplaced.delete(key);
      else unused.push([key, this.#generation(key)]);
    }
    await settleAll(unused, ([key, generation]) =>
      this.#queues.run(key, async () => {
        if (!this.#isRemovable(key, generation) || (await referenced()).has(key)) return;
        if (this.#isRemovable(key, generation)) await this.#remove(key, generation);
      }),
    );
  }

  /** Tells that these media had their place, so that clean-up needn't wait for one. */
  markPlaced(keys: Iterable<string>): void {
    for (const key of keys) this.#unplaced.delete(key);
  }

  #generation(key: string): number {
    return this.#generations.get(key) ?? 0;
  }

  #isCurrent(key: string, generation: number): boolean {
    return this.#generation(key) === generation;
  }

  #isRemovable(key: string, generation: number): boolean {
    const stored = this.#unplaced.get(key);
    const placing = stored !== undefined && this.#now() - stored < PLACING_TIME;
    return this.#isCurrent(key, generation) && !this.#leases.has(key) && !placing;
  }

  #raise(key: string): number {
    const generation = this.#generation(key) + 1;
    this.#generations.set(key, generation);
    this.#failedCleanups.delete(key);
    return generation;
  }

  #cacheUrl(key: string, url: string): string {
    this.#urls.set(key, url);
    return url;
  }

  /** Runs in the key's queue. What can't be taken away now is marked, and tried again later. */
  async #remove(key: string, generation: number): Promise<void> {
    if (!this.#isCurrent(key, generation)) return;
    this.#leases.delete(key);
    try {
      await this.#blobs.remove(key);
    } catch (error) {
      if (this.#isCurrent(key, generation)) this.#failedCleanups.set(key, generation);
      throw error;
    }
    if (!this.#isCurrent(key, generation)) return;
    const url = this.#urls.get(key);
    if (url) dropObjectUrl(url);
    this.#urls.delete(key);
    this.#unplaced.delete(key);
    this.#failedCleanups.delete(key);
  }

  #forget(key: string): void {
    const used = [this.#urls, this.#leases, this.#failedCleanups, this.#unplaced].some((map) => map.has(key));
    if (!used && !this.#queues.has(key)) this.#generations.delete(key);
  }
}

/** All at once; one failure doesn't keep the others from ending before it is passed on. */
async function settleAll<T>(items: readonly T[], action: (item: T) => Promise<void>): Promise<void> {
  const results = await Promise.allSettled(items.map(action));
  const failed = results.find((result) => result.status === "rejected");
  if (failed) throw failed.reason;
}
