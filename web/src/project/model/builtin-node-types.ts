import { CanvasNodeType } from "../../types/canvas.ts";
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

/** Called once when the page starts. The bodies of these types are the canvas's own. */
export const registerBuiltinNodeTypes = (): void => registerNodeTypes(Object.values(CanvasNodeType).map(define));
