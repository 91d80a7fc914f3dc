import { startHost } from "./main.ts";
import { followProxySettings } from "./network.ts";
import { createChromiumShell } from "./shell/chromium.ts";
import { showStartFailure } from "./shell/start-failure.ts";

// One failed request or listener must not close the window that the user works in.
process.on("uncaughtException", (error) => console.error("[host] unexpected:", error));

followProxySettings(process.env);
try {
  await startHost(await createChromiumShell(), process);
} catch (error) {
  console.error("[host] start failed:", error);
  await showStartFailure(error instanceof Error ? error.message : String(error)).catch(() => {});
  process.exit(1);
}
