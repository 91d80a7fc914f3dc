import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";

/** The projects whose old media have moved, or are moving, since the page was loaded. */
const begun = new Set<string>();

const idle = (): Promise<unknown> =>
  new Promise((resolve) => {
    requestIdleCallback(resolve, { timeout: 5000 });
  });

const entitiesRead = (): Promise<void> =>
  new Promise((resolve) => {
    if (useScriptEntityStore.getState().hydrated) {
      resolve();
      return;
    }
    const stop = useScriptEntityStore.subscribe(({ hydrated }) => {
      if (!hydrated) return;
      stop();
      resolve();
    });
  });

async function moveWhenIdle(projectId: string): Promise<void> {
  try {
    await entitiesRead();
    await idle();
    const { moveOldMedia } = await import("./move-old-media.ts");
    const { migrated, missing } = await moveOldMedia(projectId);
    if (migrated + missing.length === 0) return;
    console.info(`[legacy-asset-migration] project=${projectId} migrated=${migrated} missing=${missing.length}`);
  } catch (error) {
    begun.delete(projectId);
    console.warn("[legacy-asset-migration] failed, will retry on next open:", error);
  }
}

/** On the desktop an opened project's old media move into its folder, once, when the page has nothing else to do. */
export function moveOldMediaSoon(projectId: string): void {
  if (!window.lumavane?.projectAssets || begun.has(projectId)) return;
  begun.add(projectId);
  void moveWhenIdle(projectId);
}
