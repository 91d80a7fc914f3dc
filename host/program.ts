import { startHost } from "./main.ts";
import { createChromiumShell } from "./shell/chromium.ts";

await startHost(await createChromiumShell(), process);
