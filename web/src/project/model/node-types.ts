import { CanvasNodeType, type NodeMetadata } from "../../types/canvas.ts";
import { type MessageKey, translate } from "../../ui/i18n/runtime.ts";
import { getNodeTypeDefinition } from "./node-registry.ts";

export interface NodeTypeDefaults {
  readonly width: number;
  readonly height: number;
  /** In the language of the moment, so it is read when a node is made. */
  readonly title: string;
}
export interface NodeTypePreset extends NodeTypeDefaults {
  readonly metadata: Readonly<NodeMetadata>;
}

const EMPTY: NodeMetadata = { content: "", status: "idle" };

const preset = (width: number, height: number, titleKey: MessageKey, metadata: NodeMetadata): NodeTypePreset => ({
  width,
  height,
  metadata,
  get title() {
    return translate(titleKey);
  },
});

export const NODE_TYPE_PRESETS: Readonly<Record<CanvasNodeType, NodeTypePreset>> = {
  image: preset(340, 240, "canvas.nodeTypes.image", EMPTY),
  text: preset(340, 240, "canvas.nodeTypes.text", { ...EMPTY, fontSize: 14 }),
  config: preset(340, 240, "canvas.nodeTypes.config", { ...EMPTY, generationMode: "image" }),
  video: preset(420, 236, "canvas.nodeTypes.video", EMPTY),
  audio: preset(340, 120, "canvas.nodeTypes.audio", EMPTY),
  file: preset(360, 240, "canvas.nodeTypes.file", EMPTY),
  group: preset(760, 480, "canvas.nodeTypes.group", { status: "idle" }),
};

/** The same table for those who need only a type's standard box. */
export const NODE_TYPE_DEFAULTS: Readonly<Record<CanvasNodeType, NodeTypeDefaults>> = NODE_TYPE_PRESETS;

const UNKNOWN_TYPE = preset(340, 240, "canvas.node.node", {});

const BUILTIN_TYPES: ReadonlySet<string> = new Set(Object.values(CanvasNodeType));
export const isBuiltinNodeType = (type: string): type is CanvasNodeType => BUILTIN_TYPES.has(type);

/** How a node of the type is born. A registered definition never changes a built-in type. */
export function getNodeTypePreset(type: string): NodeTypePreset {
  if (isBuiltinNodeType(type)) return NODE_TYPE_PRESETS[type];
  const definition = getNodeTypeDefinition(type);
  if (!definition) return UNKNOWN_TYPE;
  const { defaultSize, title, defaultMetadata } = definition;
  return { width: defaultSize.width, height: defaultSize.height, title, metadata: defaultMetadata ?? {} };
}
