import { SERVICE_SETTINGS, type ServiceSetting } from "./services.ts";

/**
 * The product's own addresses and keys. Each is a setting of the environment, empty by default; what needs an
 * empty one is hidden. The host writes them into the page's runtime-config.js.
 */
export const RUNTIME_SETTINGS = [
  "LUMAVANE_CLOUD_URL",
  "LUMAVANE_WEB_URL",
  "LUMAVANE_GATEWAY_URL",
  /** The maker's own web site. */
  "LUMAVANE_SITE_URL",
  "DOCS_URL",
  "VERSION_FILE_URL",
  "CHANGELOG_FILE_URL",
  "PLUGIN_REGISTRY_URL",
  "ANALYTICS_GA4_ID",
  "ANALYTICS_BAIDU_ID",
] as const;
export type RuntimeSetting = (typeof RUNTIME_SETTINGS)[number];
export type RuntimeConfig = Partial<Record<RuntimeSetting | ServiceSetting, string>>;

/** The host's side: the settings that an environment holds. Some shells drop names with a "-": "_" does as well. */
export function readRuntimeConfig(environment: Record<string, string | undefined>): RuntimeConfig {
  const read = (name: string) => environment[name]?.trim();
  const entries = [...RUNTIME_SETTINGS, ...SERVICE_SETTINGS].map(
    (name) => [name, read(name) || read(name.replaceAll("-", "_"))] as const,
  );
  return Object.fromEntries(entries.filter(([, value]) => value));
}

/** The text of runtime-config.js. */
export const runtimeConfigScript = (config: RuntimeConfig): string =>
  `globalThis.__RUNTIME_CONFIG__ = ${JSON.stringify(config)};\n`;

/** The page's side: one setting, or an empty text. */
export function runtimeSetting(name: RuntimeSetting): string {
  const config = (globalThis as { __RUNTIME_CONFIG__?: unknown }).__RUNTIME_CONFIG__;
  if (typeof config !== "object" || config === null) return "";
  const value = (config as Record<string, unknown>)[name];
  return typeof value === "string" ? value.trim() : "";
}
