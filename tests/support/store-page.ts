/*
 * Serves the web sources through Vite and puts the project store on the window of an otherwise
 * empty page, where tests reach it with `evaluate`. The server can serve several pages; `close`
 * ends it.
 */
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Page } from "playwright";
import { createServer } from "vite";

type ProjectStore = typeof import("../../web/src/project/store/project-store.ts").useProjectStore;
declare global {
  interface Window {
    appState: typeof import("../../web/src/lib/storage/page-database.ts").appState;
    projectStore: ReturnType<ProjectStore["getState"]>;
    useProjectStore: ProjectStore;
  }
}

/**
 * A getter, because `getState` gives the state of that moment; a value assigned once would go
 * stale after the next change.
 */
const HTML = `<!doctype html><script type="module">
  import { useProjectStore } from "/src/project/store/project-store.ts";
  import { appState } from "/src/lib/storage/page-database.ts";
  Object.assign(window, { appState, useProjectStore });
  Object.defineProperty(window, "projectStore", { get: useProjectStore.getState });
</script>`;

/** Serves a page in which only the project store runs. */
export async function serveStorePage(cacheFolder: string) {
  // Port 0 takes any free port, so `open` reads the address from `resolvedUrls`. Only the listed
  // packages are bundled beforehand.
  const server = await createServer({
    configFile: false,
    root: fileURLToPath(new URL("../../web", import.meta.url)),
    cacheDir: join(cacheFolder, "vite"),
    logLevel: "error",
    server: { port: 0, host: "127.0.0.1", hmr: false, watch: null },
    optimizeDeps: { noDiscovery: true, include: ["idb", "nanoid", "react", "zustand"] },
  });
  await server.listen();
  return {
    /** Settles when the stored projects were read. */
    async open(page: Page): Promise<Page> {
      // Has to be set before `goto`, as this route supplies the HTML itself.
      await page.route("**/store", (route) => route.fulfill({ contentType: "text/html", body: HTML }));
      await page.goto(`${server.resolvedUrls?.local[0]}store`);
      // The module may not have run yet, hence the `?.`.
      await page.waitForFunction(() => window.projectStore?.hydrated);
      return page;
    },
    close: () => server.close(),
  };
}
