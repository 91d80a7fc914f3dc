/*
 * Installs, starts, switches and removes plug-ins, keeping the plug-in store and the running node
 * types in step. A source is fetched or taken from the store, loaded as a module and then
 * activated inside whileStarting.
 */
import { translate } from "../ui/i18n/runtime.ts";
import { activatePlugin, deactivatePlugin } from "./activation.ts";
import { loadPluginModule, type PluginManifest } from "./manifest.ts";
import { type InstalledPlugin, usePluginStore } from "./plugin-store.ts";
import { whileStarting } from "./start-marks.ts";

/**
 * An address that has a query gets "&t=", any other "?t=", followed by the time in milliseconds,
 * so the browser's cache has no answer for it.
 */
export const withCacheBuster = (address: string): string =>
  `${address}${address.includes("?") ? "&" : "?"}t=${Date.now()}`;

export async function fetchPluginSource(address: string): Promise<string> {
  const response = await fetch(address);
  // Here fetch rejects only when no answer comes; a 404 has to be turned into an error, or its
  // page would be loaded as code.
  if (!response.ok) throw new Error(translate("canvas.pluginErrors.downloadFailed", { status: response.status }));
  return response.text();
}

/** What the store keeps of a module that was loaded. */
export const recordOf = ({ id, name, version, description }: PluginManifest) => ({
  id,
  name: name || id,
  version: version || "0.0.0",
  description,
});

export async function installPluginFromUrl(
  url: string,
  { official, bustCache = false }: { official?: boolean; bustCache?: boolean } = {},
): Promise<PluginManifest> {
  const source = await fetchPluginSource(bustCache ? withCacheBuster(url) : url);
  const manifest = await loadPluginModule(source);
  // Only after the new module has loaded: a failed download or a broken module leaves the
  // installed one running. The old one must go before its successor registers nodes under the same
  // id.
  deactivatePlugin(manifest.id);
  usePluginStore.getState().upsert({ ...recordOf(manifest), url, source, enabled: true, official });
  await whileStarting(manifest.id, () => activatePlugin(manifest));
  return manifest;
}

export const updatePlugin = ({ url, official }: InstalledPlugin): Promise<PluginManifest> =>
  installPluginFromUrl(url, { official, bustCache: true });

/** Plug-ins that ship with the program change with it; any other starts from its stored source, without network. */
export const currentSource = async ({ local, url, source }: InstalledPlugin): Promise<string> =>
  local ? fetchPluginSource(withCacheBuster(url)) : source;

const isOn = (id: string) => usePluginStore.getState().plugins.some((plugin) => plugin.id === id && plugin.enabled);

/**
 * The source is awaited outside whileStarting, so a slow download is not part of the start. A
 * caller may also hand in a promise that is already running.
 */
export async function startPlugin(plugin: InstalledPlugin, source = currentSource(plugin)): Promise<void> {
  const code = await source;
  await whileStarting(plugin.id, async () => {
    const manifest = await loadPluginModule(code);
    // While it waited for its turn, the user may have switched it off.
    if (isOn(plugin.id)) activatePlugin(manifest);
  });
}

export async function setPluginEnabled(plugin: InstalledPlugin, enabled: boolean): Promise<void> {
  usePluginStore.getState().setEnabled(plugin.id, enabled);
  // Also when switching on, so that a plug-in that already runs is not activated twice. The store
  // is changed first, because startPlugin asks it whether the plug-in is still on.
  deactivatePlugin(plugin.id);
  if (enabled) await startPlugin(plugin);
}

export function uninstallPlugin(id: string): void {
  deactivatePlugin(id);
  usePluginStore.getState().remove(id);
}
