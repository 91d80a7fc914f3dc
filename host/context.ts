import { readRuntimeConfig } from "#lib/endpoints.ts";
import { type ServiceName, serviceOrigin } from "#lib/services.ts";
import { type AppFolders, appFolders } from "./app-folders.ts";
import { createDoor, type Door } from "./channels.ts";
import { type CloudConfig, loadLumavaneCloudConfig } from "./cloud-config.ts";
import { createHostWindows, type HostWindows } from "./main-window.ts";
import { PAGE_ADDRESS } from "./page-address.ts";
import type { Shell } from "./shell/types.ts";
import { DesktopAuthCallbackRouter } from "./sign-in-links.ts";

/** What the host uses of its process. */
export type HostProcess = Pick<NodeJS.Process, "env" | "platform"> & { exitCode?: NodeJS.Process["exitCode"] };

/** What every room of the host is started with. */
export interface HostContext {
  shell: Shell;
  door: Door;
  folders: AppFolders;
  windows: HostWindows;
  cloud: CloudConfig;
  signInLinks: DesktopAuthCallbackRouter;
  /** The origin of an outside service, or of its stand-in. */
  serviceOrigin(name: ServiceName): string;
}

/** Nothing runs yet, so tests of a room make theirs here too, on a shell in memory. */
export function createHostContext(shell: Shell, { env, platform }: HostProcess, home: string): HostContext {
  const development = !shell.packaged;
  const devRendererUrl = env.LUMAVANE_RENDERER_URL || "http://localhost:3000/";
  const runtimeConfig = readRuntimeConfig(env);
  const cloud = loadLumavaneCloudConfig(runtimeConfig);
  const windows = createHostWindows({
    shell,
    platform,
    pageAddress: development ? devRendererUrl : PAGE_ADDRESS,
    navigation: { development, devRendererUrl, productionEntryUrl: PAGE_ADDRESS },
    externalOrigins: new Set(
      [cloud.webOrigin, runtimeConfig.LUMAVANE_SITE_URL, runtimeConfig.DOCS_URL].map(originOf).filter(Boolean),
    ),
  });
  return {
    shell,
    door: createDoor(shell.channels, windows.isTrusted),
    folders: appFolders(home),
    windows,
    cloud,
    signInLinks: new DesktopAuthCallbackRouter(),
    serviceOrigin: (name) => serviceOrigin(name, runtimeConfig),
  };
}

const originOf = (address = ""): string => URL.parse(address)?.origin ?? "";
