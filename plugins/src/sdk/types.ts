import type {} from "../../../web/src/lib/desktop/types.ts";

export type { PluginManifest } from "../../../web/src/plugins/manifest.ts";
export type { NodeContext, NodeToolbarItem } from "../../../web/src/project/model/node-context.ts";
export type { NodeTypeDefinition } from "../../../web/src/project/model/node-registry.ts";
