import { CanvasNodeType } from "../../types/canvas.ts";
import { SCRIPT_NODE_TYPE } from "../../types/script.ts";
import { translate } from "../../ui/i18n/runtime.ts";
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

/** Called once when the page starts. The bodies of these types are the canvas's own. */
export const registerBuiltinNodeTypes = (): void =>
  registerNodeTypes([...Object.values(CanvasNodeType).map(define), SCRIPT]);
