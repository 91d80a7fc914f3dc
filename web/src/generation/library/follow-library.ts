import { messageOf } from "../../lib/message-of.ts";
import { subscribeLibraryAssets } from "../../project/media/library-files.ts";
import { useAssetLibraryStore } from "./asset-library-store.ts";
import { listLibraryAssets } from "./library-assets.ts";

const logFailure = (error: unknown) => console.error("[library-assets] init failed:", error);

let isOutdated = false;
let running: Promise<void> | undefined;

/** What is the same as before stays the same object, so that only what changed is drawn anew. */
async function fill(): Promise<void> {
  while (isOutdated) {
    isOutdated = false;
    const listed = await listLibraryAssets();
    const { assets, replaceAssets } = useAssetLibraryStore.getState();
    const known = new Map(assets.map((entry) => [entry.id, entry]));
    replaceAssets(
      listed.map((entry) => {
        const before = known.get(entry.id);
        return before && JSON.stringify(before) === JSON.stringify(entry) ? before : entry;
      }),
    );
  }
}

/** Brings the page's list in step with the library. */
export function refreshLibrary(): Promise<void> {
  isOutdated = true;
  running ??= fill().finally(() => {
    running = undefined;
  });
  return running;
}

/** Once for each start, however often the page begins to follow. */
let hasMoved = false;

/** Lists from before the library was kept on disk move there once. */
async function moveOldList(): Promise<void> {
  const reply = await window.lumavane?.libraryAssets?.list();
  if (!reply?.ok) throw new Error(reply?.error);
  if (reply.value.legacyMigratedAt) return;
  const { moveOldLibrary } = await import("./old-library.ts");
  const counts = await moveOldLibrary(reply.value.assets);
  if (counts.migrated + counts.missing > 0) console.info("[library-assets] legacy migration:", counts);
}

/**
 * On the desktop the page's list shows the library's files, from any page and as they change. `tellRead` hears after
 * each reading what kept the host from it, if anything.
 */
export function followLibrary(tellRead: (error: string) => void): () => void {
  if (!window.lumavane?.libraryAssets) return () => {};
  const refresh = () =>
    void refreshLibrary().then(
      () => tellRead(""),
      (error) => {
        logFailure(error);
        tellRead(messageOf(error));
      },
    );
  const stop = subscribeLibraryAssets(refresh);
  refresh();
  if (!hasMoved) void moveOldList().catch(logFailure);
  hasMoved = true;
  return stop;
}
