import { spawn } from "node:child_process";
import { once } from "node:events";
import { fileURLToPath } from "node:url";
import { createBuilder, createServer } from "vite";

/** The page with hot reload, and the host from its sources. Ends with the window. */
const root = fileURLToPath(new URL("..", import.meta.url));
const configFile = `${root}vite.config.ts`;

const server = await createServer({ configFile, server: { port: 3000 } });
await server.listen();
server.printUrls();
const address = server.resolvedUrls?.local[0];
if (!address) throw new Error("The development server has no address");

// The bridge runs before any module can load, so it is built as for a packaged run.
const builder = await createBuilder({ configFile, logLevel: "warn" });
const { bridge, relay, courier } = builder.environments;
for (const script of [bridge, relay, courier]) if (script) await builder.build(script);

const host = spawn(process.execPath, [`${root}host/program.ts`, ...process.argv.slice(3)], {
  stdio: "inherit",
  env: { ...process.env, LUMAVANE_RENDERER_URL: address },
});
// Ctrl+C reaches both; the host decides when it ends.
process.on("SIGINT", () => {});
const [code] = await once(host, "exit");
await server.close();
process.exit(code ?? 1);
