/*
 * Makes both stores, sets up the shared workspace queues and registers the channels that lead to
 * them, then hands out the stores with one `stop` for everything.
 */
import { join } from "node:path";
import type { HostContext } from "../context.ts";
import { registerLibraryAssetIpc } from "./library-channels.ts";
import { createLibraryAssetStore, type LibraryAssetStore } from "./library-store.ts";
import { createMountedFolders } from "./mounted-folders.ts";
import { registerProjectAssetIpc } from "./project-channels.ts";
import { createProjectAssetStore, type ProjectAssetStore } from "./project-store.ts";
import { registerProjectWorkspaceIpc } from "./workspace.ts";
import { workspaceQueues } from "./workspace-queues.ts";

/** The files of projects and of the library. */
export async function startAssets({ door, folders, windows }: HostContext): Promise<{
  stop(): Promise<void>;
  projectFiles: ProjectAssetStore;
  library: LibraryAssetStore;
}> {
  // Made without queues of its own, so it works with the shared ones that are set up below.
  const projectFiles = createProjectAssetStore();
  const library = createLibraryAssetStore({ root: folders.library });
  const { recipients } = windows;
  const mounted = createMountedFolders(join(folders.data, "mounted-folders.json"));
  // Both settings come before the channels are registered, so the first request already meets
  // them.
  workspaceQueues.renewBelow(folders.workspaces);
  workspaceQueues.isAway = mounted.isAway;
  // Each entry is a function that takes back one registration.
  const removers = [
    windows.onPageLeft(() => workspaceQueues.forgetMoves()),
    registerProjectWorkspaceIpc(door, folders, mounted),
    registerProjectAssetIpc({ door, recipients, store: projectFiles }),
    registerLibraryAssetIpc({ door, recipients, store: library }),
  ];
  return {
    projectFiles,
    library,
    async stop() {
      // The channels go first, so no new request reaches a store that is closing.
      for (const remove of removers) remove();
      await Promise.all([library.close(), projectFiles.close()]);
    },
  };
}
