/*
 * Builds the definitions of the built-in node types and hands them to the registry in one call.
 * Those of `CanvasNodeType` are derived from their presets, while the script and 3D types are
 * written out by hand. Titles are getters, so each is looked up when it is read and not when this
 * module loads.
 */
import type { CanvasNode, NodeResource } from "../../types/canvas.ts";
import { CanvasNodeType } from "../../types/canvas.ts";
import { SCRIPT_NODE_TYPE } from "../../types/script.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { getModel3dPrimaryView } from "../media/model3d-views.ts";
import { type NodeTypeDefinition, registerNodeTypes } from "./node-registry.ts";
import { nodeResourceOf } from "./node-resource.ts";
import { NODE_TYPE_PRESETS } from "./node-types.ts";

const define = (type: CanvasNodeType): NodeTypeDefinition => {
  const preset = NODE_TYPE_PRESETS[type];
  return {
    type,
    get title() {
      return preset.title;
    },
    defaultSize: { width: preset.width, height: preset.height },
    defaultMetadata: preset.metadata,
    resource: nodeResourceOf,
  };
};

const SCRIPT: NodeTypeDefinition = {
  type: SCRIPT_NODE_TYPE,
  get title() {
    return translate("canvas.scriptNode.title");
  },
  defaultSize: { width: 420, height: 300 },
  hidePanel: true,
};

/**
 * `OWN_TYPES` in node-fields.ts spells out the same text. If the two differ, the metadata of these
 * nodes are read by the shared fields only.
 */
export const MODEL3D_NODE_TYPE = "3d";

/** A model is a picture for all who can't turn it. */
function model3dNodeResource({ id }: CanvasNode): NodeResource | undefined {
  // Without a primary view for this id the node offers no resource at all.
  const url = getModel3dPrimaryView(id);
  return url ? { kind: "image", url } : undefined;
}

const MODEL3D: NodeTypeDefinition = {
  type: MODEL3D_NODE_TYPE,
  get title() {
    return translate("canvas.model3d.title");
  },
  defaultSize: { width: 640, height: 480 },
  defaultMetadata: { status: "success", model3d: {} },
  minimapColor: "#6366f1",
  interactionToggle: true,
  referenceKind: "image",
  resource: model3dNodeResource,
};

/** Called once when the page starts. The bodies of these types are the canvas's own. */
export const registerBuiltinNodeTypes = (): void =>
  registerNodeTypes([...Object.values(CanvasNodeType).map(define), SCRIPT, MODEL3D]);
