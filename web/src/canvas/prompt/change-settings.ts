import type { NodeMetadata } from "../../types/canvas.ts";
import { sizeFromAspectSpec } from "../model/node-size.ts";
import { getNodeTypePreset } from "../model/node-types.ts";
import { changeNode } from "../page/actions/change-node.ts";
import type { CanvasDocument } from "../page/canvas-document.ts";

/** Writes settings into a node. One that waits for its picture or film takes their shape, about its middle. */
export const changeSettings = (document: CanvasDocument, nodeId: string, patch: NodeMetadata): void =>
  changeNode(document, nodeId, (node) => {
    const changed = { ...node, metadata: { ...node.metadata, ...patch } };
    const takesShape = (node.type === "image" || node.type === "video") && !node.metadata.content;
    const box = getNodeTypePreset(node.type);
    const size = takesShape && patch.size ? sizeFromAspectSpec(patch.size, box.width, box.height) : undefined;
    if (!size) return changed;
    const { x, y } = node.position;
    const position = { x: x + (node.width - size.width) / 2, y: y + (node.height - size.height) / 2 };
    return { ...changed, ...size, position };
  });
