/*
 * Merges a settings patch into one node of the board and, where that node is an image or video
 * without content, resizes it to the patch's aspect while its centre stays put.
 */
import { sizeFromAspectSpec } from "../../project/model/node-size.ts";
import { getNodeTypePreset } from "../../project/model/node-types.ts";
import type { NodeMetadata } from "../../types/canvas.ts";
import { changeNode } from "../open/actions/change-node.ts";
import type { Board } from "../open/board.ts";

/** Writes settings into a node. One that waits for its picture or film takes their shape, about its middle. */
export const changeSettings = (board: Board, nodeId: string, patch: NodeMetadata): void =>
  changeNode(board, nodeId, (node) => {
    const changed = { ...node, metadata: { ...node.metadata, ...patch } };
    const takesShape = (node.type === "image" || node.type === "video") && !node.metadata.content;
    const box = getNodeTypePreset(node.type);
    const size = takesShape && patch.size ? sizeFromAspectSpec(patch.size, box.width, box.height) : undefined;
    if (!size) return changed;
    const { x, y } = node.position;
    // Half the difference goes to each side: a node 400 wide at x 100 that becomes 200 wide moves
    // to x 200, so its middle stays at 300.
    const position = { x: x + (node.width - size.width) / 2, y: y + (node.height - size.height) / 2 };
    return { ...changed, ...size, position };
  });
