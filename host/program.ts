import { startHost } from "./main.ts";
import { followProxy, sendTrustingSystem } from "./network.ts";
import { createChromiumShell } from "./shell/chromium.ts";
import { showStartFailure } from "./shell/start-failure.ts";

// One failed request or listener must not close the window that the user works in.
process.on("uncaughtException", (error) => console.error("[host] unexpected:", error));

followProxy(process.env);
const { promise: window, resolve: windowIsThere } = Promise.withResolvers<void>();
sendTrustingSystem(window);
try {
  await startHost(await createChromiumShell(), process);
  windowIsThere();
} catch (error) {
  console.error("[host] start failed:", error);
  await showStartFailure(error instanceof Error ? error.message : String(error)).catch(() => {});
  process.exit(1);
}
