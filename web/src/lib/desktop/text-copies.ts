import { ask } from "./channel.ts";

/** How the failure begins when the database's folder may not be changed; the folder follows. */
export const DATABASE_LOCKED = "database_locked:";

/** Copies of texts that the browser keeps for the page: it deletes a whole database when one byte of it is damaged. */
export const TEXT_COPIES = {
  /** Takes the place of the copy before. A text travels as its bytes (UTF-8): a large one is handed over quickly. */
  keep: ask<[name: string, bytes: Uint8Array], void>("text-copies:keep", 2),
  read: ask<[name: string], Uint8Array | null>("text-copies:read", 1),
  /** The database can't be read, though it may open. Keeps it as it is, once for each start, and tells in which folder. */
  setDatabaseAside: ask<[isOpen: boolean], string>("text-copies:set-database-aside", 1),
};
