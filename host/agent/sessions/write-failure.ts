import { statSync, truncateSync } from "node:fs";
import type { SessionManager } from "@earendil-works/pi-coding-agent";

/**
 * The runtime remembers an entry before it writes it, and goes on from it when that fails. What followed in the file
 * would name an entry that isn't there, and nobody could read the conversation any more. So the first failure is the
 * end of all writing, and what it left of its entry is taken back.
 */
export function endWritingAtFailure(manager: SessionManager, onFailure: (failure: unknown) => void): void {
  const write = manager._persist.bind(manager);
  let end: { failure: unknown } | undefined;
  manager._persist = (entry) => {
    if (end) throw end.failure;
    const file = manager.getSessionFile() ?? "";
    const size = statSync(file, { throwIfNoEntry: false })?.size;
    try {
      write(entry);
    } catch (failure) {
      end = { failure };
      onFailure(failure);
      if (size !== undefined) truncateSync(file, size);
      throw failure;
    }
  };
}
