import { nodeId } from "../../lib/ids.ts";
import { type CanvasNode, CanvasNodeType, type NodeMetadata, type Point } from "../../types/canvas.ts";
import { sizeFromAspectSpec } from "./node-size.ts";
import { getNodeTypePreset, NODE_TYPE_DEFAULTS } from "./node-types.ts";

/** A new node whose middle stands on the given point. */
export function createCanvasNode(type: string, centre: Point, metadata?: NodeMetadata): CanvasNode {
  const preset = getNodeTypePreset(type);
  return {
    id: nodeId(type),
    type,
    title: preset.title,
    position: { x: centre.x - preset.width / 2, y: centre.y - preset.height / 2 },
    width: preset.width,
    height: preset.height,
    metadata: { ...preset.metadata, ...metadata },
  };
}

/** Takes over settings; an empty picture or film also takes the shape that the chosen size asks for. */
export function applyNodeConfigPatch(node: CanvasNode, patch: NodeMetadata): CanvasNode {
  const next = { ...node, metadata: { ...node.metadata, ...patch } };
  const isVideo = node.type === CanvasNodeType.Video;
  if (typeof patch.size !== "string" || node.metadata.content || !(isVideo || node.type === CanvasNodeType.Image)) {
    return next;
  }
  const box = NODE_TYPE_DEFAULTS[isVideo ? "video" : "image"];
  const size = sizeFromAspectSpec(patch.size, box.width, box.height);
  if (!size) return next;
  const position = {
    x: node.position.x + (node.width - size.width) / 2,
    y: node.position.y + (node.height - size.height) / 2,
  };
  return { ...next, ...size, position };
}
