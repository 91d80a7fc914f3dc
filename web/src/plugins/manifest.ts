import type { NodeTypeDefinition } from "../project/model/node-registry.ts";
import { translate } from "../ui/i18n/runtime.ts";
import { getPluginRuntime, type PluginRuntime } from "./runtime.ts";

export interface PluginManifest {
  id: string;
  name?: string;
  /** Up to three numbers with points. */
  version?: string;
  description?: string;
  /** A style sheet for as long as the plug-in is active. */
  css?: string;
  nodes: NodeTypeDefinition[];
  /** Called at each activation; a function that it returns is called at its end. */
  setup?(runtime: PluginRuntime): unknown;
}

export function validatePluginManifest(value: unknown): asserts value is PluginManifest {
  if (typeof value !== "object" || value === null) throw new Error(translate("canvas.pluginErrors.invalidExport"));
  const { id, nodes } = value as Partial<PluginManifest>;
  if (!id || !Array.isArray(nodes) || nodes.length === 0) {
    throw new Error(translate("canvas.pluginErrors.missingFields"));
  }
}

/** Runs the source of a plug-in as a module of the page. */
export async function loadPluginModule(source: string): Promise<PluginManifest> {
  const url = URL.createObjectURL(new Blob([source], { type: "text/javascript" }));
  try {
    const module = await import(/* @vite-ignore */ url);
    const exported: unknown = module.default ?? module.plugin;
    const manifest: unknown = typeof exported === "function" ? exported(getPluginRuntime()) : exported;
    validatePluginManifest(manifest);
    return manifest;
  } finally {
    URL.revokeObjectURL(url);
  }
}
