/*
 * Builds the bench pages into a cache folder under node_modules and serves them on a fixed local
 * port, with the yardstick page among the inputs only if its library is found.
 */
import { existsSync } from "node:fs";
import { fileURLToPath } from "node:url";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

/**
 * Resolves against the folder of this module, so the directory the command starts in doesn't
 * matter.
 */
const path = (relative: string) => fileURLToPath(new URL(relative, import.meta.url));
/** The flow library is only a yardstick: without it the board is measured alone. */
export const HAS_YARDSTICK = existsSync(path("../../../node_modules/@xyflow/react/package.json"));

export default defineConfig({
  root: path("."),
  publicDir: false,
  plugins: [react(), tailwindcss()],
  build: {
    target: "chrome140",
    outDir: path("../../../node_modules/.cache/canvas-bench"),
    emptyOutDir: true,
    chunkSizeWarningLimit: 5000,
    rolldownOptions: { input: [path("index.html"), ...(HAS_YARDSTICK ? [path("yardstick.html")] : [])] },
  },
  preview: { port: 5199, host: "127.0.0.1" },
});
