/*
 * Builds the benchmark's page unminified, with its worker as an ES module, into a cache folder
 * under node_modules, and previews it on a fixed local port.
 */
import { fileURLToPath } from "node:url";
import { defineConfig } from "vite";

/**
 * Resolved from this module, so the working directory doesn't matter.
 */
const path = (relative: string) => fileURLToPath(new URL(relative, import.meta.url));

export default defineConfig({
  root: path("."),
  publicDir: false,
  worker: { format: "es" },
  build: {
    target: "chrome140",
    minify: false,
    outDir: path("../../../node_modules/.cache/sync-bench"),
    emptyOutDir: true,
    chunkSizeWarningLimit: 5000,
    rolldownOptions: { input: path("index.html") },
  },
  preview: { port: 5198, host: "127.0.0.1" },
});
