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

/** A module may wait for something before it is ready, and all other plug-ins with it. */
const PATIENCE = 10_000;

/** Runs the source of a plug-in as a module of the page. */
export async function loadPluginModule(source: string): Promise<PluginManifest> {
  const url = URL.createObjectURL(new Blob([source], { type: "text/javascript" }));
  const limit = AbortSignal.timeout(PATIENCE);
  const late = new Promise<never>((_, fail) => {
    limit.onabort = () => fail(limit.reason);
  });
  try {
    const module = await Promise.race([import(/* @vite-ignore */ url), late]);
    const exported: unknown = module.default ?? module.plugin;
    const manifest: unknown = typeof exported === "function" ? exported(getPluginRuntime()) : exported;
    validatePluginManifest(manifest);
    return manifest;
  } finally {
    URL.revokeObjectURL(url);
  }
}
