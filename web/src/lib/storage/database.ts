import { type IDBPDatabase, openDB } from "idb";
import { raceAbort } from "../race-abort.ts";

/** A key-value store kept as one object store of a named page database. */
export interface KeyValueStore<T> {
  get(key: string): Promise<T | undefined>;
  set(key: string, value: T): Promise<void>;
  remove(key: string): Promise<void>;
  keys(): Promise<string[]>;
}

/** A connection is lost when another tab adds a store; the call is then made again on a new one. */
const LOST = new Set(["InvalidStateError", "VersionError", "AbortError"]);
const ATTEMPTS = 10;

export class Database {
  #name: string;
  #stores: readonly string[];
  #opened: Promise<IDBPDatabase | undefined> = Promise.resolve(undefined);
  /** Aborted when the browser has closed a connection, as on a full disk: some of its calls are never answered then. */
  #lives = new WeakMap<IDBPDatabase, AbortSignal>();

  /** The given stores are all made at the first opening; others join when they are first used. */
  constructor(name: string, stores: readonly string[] = []) {
    this.#name = name;
    this.#stores = stores;
  }

  store<T>(store: string): KeyValueStore<T> {
    return {
      get: (key) => this.#run(store, (db) => db.get(store, key)),
      set: (key, value) =>
        this.#run(store, async (db) => {
          const transaction = db.transaction(store, "readwrite");
          const put = transaction.store.put(value, key);
          // Said at once: a page that is closing doesn't live to hear that the value has arrived.
          transaction.commit();
          await Promise.all([put, transaction.done]);
        }),
      remove: (key) => this.#run(store, (db) => db.delete(store, key)),
      keys: () => this.#run(store, async (db) => (await db.getAllKeys(store)).map(String)),
    };
  }

  async #run<R>(store: string, action: (db: IDBPDatabase) => Promise<R>): Promise<R> {
    for (let attempt = 1; ; attempt += 1) {
      try {
        const db = await this.#open(store);
        return await raceAbort(action(db), this.#lives.get(db));
      } catch (error) {
        if (!(error instanceof DOMException && LOST.has(error.name)) || attempt === ATTEMPTS) throw error;
      }
    }
  }

  /** Opens are made one after another, so that each sees the stores which the one before has added. */
  #open(store: string): Promise<IDBPDatabase> {
    const opened = this.#opened
      .catch(() => undefined)
      .then(async (db) => {
        let current = db ?? (await this.#connect());
        // Another tab may have taken the same version for a store of its own.
        while (!current.objectStoreNames.contains(store)) {
          current.close();
          current = await this.#connect(current.version + 1, store);
        }
        return current;
      });
    this.#opened = opened;
    return opened;
  }

  #connect(version?: number, store?: string): Promise<IDBPDatabase> {
    const forget = () => {
      this.#opened = this.#opened.then(
        (db) => (db === connection ? undefined : db),
        () => undefined,
      );
    };
    const life = new AbortController();
    let connection: IDBPDatabase | undefined;
    return openDB(this.#name, version, {
      upgrade: (db) => {
        for (const name of store ? [...this.#stores, store] : this.#stores) {
          if (!db.objectStoreNames.contains(name)) db.createObjectStore(name);
        }
      },
      blocking: () => {
        forget();
        connection?.close();
      },
      terminated: () => {
        forget();
        life.abort(new DOMException("The browser has closed the database", "InvalidStateError"));
      },
    }).then((db) => {
      connection = db;
      this.#lives.set(db, life.signal);
      return db;
    });
  }
}
