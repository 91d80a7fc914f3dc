/*
 * Fetches the list of official plug-ins and turns its loose JSON into checked entries. A failed
 * response throws, while an unusable entry is dropped without costing the others.
 */
import { runtimeSetting } from "../../lib/endpoints.ts";
import { translate } from "../../ui/i18n/runtime.ts";

export { isVersionNewer as isNewerVersion } from "../../ui/shared/versions.ts";

/** An official plug-in, as its registry offers it. */
export interface RegistryPlugin {
  id: string;
  name: string;
  version: string;
  description?: string;
  icon?: string;
  url: string;
}

export const PLUGIN_REGISTRY_URL = runtimeSetting("PLUGIN_REGISTRY_URL");

/**
 * Anything but a string counts as empty, so the || fallbacks below cover wrong types too.
 */
const text = (value: unknown): string => (typeof value === "string" ? value : "");

/**
 * Gives a list of one or none, which flatMap joins. An entry needs an id and an address.
 */
function readEntry(value: unknown, registry: string): RegistryPlugin[] {
  const entry = (value ?? {}) as Record<string, unknown>;
  const id = text(entry.id);
  // A relative entry is resolved against the registry's own address; URL.parse gives null where
  // the constructor would throw.
  const url = text(entry.url) || (text(entry.entry) && URL.parse(text(entry.entry), registry)?.href);
  if (!id || !url) return [];
  return [
    {
      id,
      url,
      name: text(entry.name) || id,
      version: text(entry.version) || "0.0.0",
      description: text(entry.description),
      icon: text(entry.icon),
    },
  ];
}

export async function fetchPluginRegistry(address = PLUGIN_REGISTRY_URL): Promise<RegistryPlugin[]> {
  const response = await fetch(address, { headers: { accept: "application/json" } });
  if (!response.ok) throw new Error(translate("canvas.pluginErrors.registryFailed", { status: response.status }));
  const { plugins } = ((await response.json()) ?? {}) as { plugins?: unknown };
  return Array.isArray(plugins) ? plugins.flatMap((entry) => readEntry(entry, address)) : [];
}
