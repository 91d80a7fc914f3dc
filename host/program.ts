import { startHost } from "./main.ts";
import { followProxySettings } from "./network.ts";
import { createChromiumShell } from "./shell/chromium.ts";

followProxySettings(process.env);
await startHost(await createChromiumShell(), process);
