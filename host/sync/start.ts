/*
 * Registers the channels for finding and transferring files, and ties each transfer to the page
 * that asked for it. One abort controller for each page id ends that page's transfers when it
 * leaves, and the set of running tasks lets `stop` wait for them.
 */
import { SYNC, type TransferReply } from "#lib/desktop/sync.ts";
import type { HostContext } from "../context.ts";
import type { FileRooms } from "./outgoing.ts";
import { checkFiles, checkTransfer } from "./payload.ts";
import { transfer } from "./transfer.ts";

const SILENCE_MS = 120_000;

/** Moves files between the user's own server and this machine, for the page that asks and as long as it lives. */
export async function startSync(
  { door, windows }: Pick<HostContext, "door" | "windows">,
  rooms: FileRooms,
  silenceMs = SILENCE_MS,
): Promise<{ stop(): Promise<void> }> {
  const pages = new Map<number, AbortController>();
  const running = new Set<Promise<TransferReply>>();
  // Leaving deletes the entry, so a page that comes back under the same id gets a fresh signal and
  // not the aborted one.
  const lifeOf = (id: number) => {
    const life = pages.get(id) ?? new AbortController();
    pages.set(id, life);
    return life.signal;
  };
  const forget = windows.onPageLeft((id) => {
    pages.get(id)?.abort();
    pages.delete(id);
  });
  const removeFind = door.handle(SYNC.find, checkFiles, ([files]) => rooms.projectFiles.find(files));
  const remove = door
    .with({ answerFailure: (message): TransferReply => ({ state: "failed", reason: "file", message }) })
    .handle(SYNC.transfer, checkTransfer, ([request], sender) => {
      const task = transfer(request, rooms, lifeOf(sender.id), silenceMs);
      running.add(task);
      return task.finally(() => running.delete(task));
    });
  return {
    async stop() {
      // The handlers go first, so that no new transfer joins `running` while the old ones are
      // ended.
      removeFind();
      remove();
      forget();
      for (const life of pages.values()) life.abort();
      // Each clears away what it has half of.
      await Promise.all(running);
    },
  };
}
