/*
 * Switches a plug-in's node types, style and setup on, and takes them back by its id through a
 * shared map of cleanups.
 */
import { registerNodeTypes, unregisterNodeTypes } from "../project/model/node-registry.ts";
import { guardDefinition } from "./guard-definition.tsx";
import type { PluginManifest } from "./manifest.ts";
import { getPluginRuntime, injectPluginCss } from "./runtime.ts";

const cleanups = new Map<string, (() => void)[]>();

export function activatePlugin({ id, nodes, css, setup }: PluginManifest): void {
  registerNodeTypes(
    nodes.map((definition) => guardDefinition(definition, id)),
    id,
  );
  const runtime = getPluginRuntime();
  const undo: (() => void)[] = [];
  // Stored before the style and setup run: if setup throws, deactivatePlugin still finds the style
  // to remove.
  cleanups.set(id, undo);
  if (css) undo.push(injectPluginCss(css, id));
  const cleanup = setup?.(runtime);
  if (typeof cleanup === "function") undo.push(() => cleanup());
}

/** Its nodes stay on the canvases, with their data. */
export function deactivatePlugin(id: string): void {
  const undo = cleanups.get(id) ?? [];
  cleanups.delete(id);
  for (const cleanup of undo) {
    // Each is caught alone, so one that throws stops neither the others nor the unregistering of
    // the nodes.
    try {
      cleanup();
    } catch (error) {
      console.error("[plugin]", id, error);
    }
  }
  unregisterNodeTypes(id);
}
