import { useProjectStore } from "./project-store.ts";

/** Settles when the projects are read, or can't be. */
export const projectsRead = (): Promise<void> =>
  new Promise((resolve) => {
    if (useProjectStore.getState().hydrated) return resolve();
    const stop = useProjectStore.subscribe(({ hydrated }) => {
      if (!hydrated) return;
      stop();
      resolve();
    });
  });
