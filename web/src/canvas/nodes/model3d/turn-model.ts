import type { Model3dCameraPose } from "../../../lib/model3d-pose.ts";
import { model3dOf } from "../../../project/media/model3d-views.ts";
import { changeNode } from "../../open/actions/change-node.ts";
import type { Board } from "../../open/board.ts";

/** What the user did to a model: a step of undo. */
export const turnModel = (board: Board, nodeId: string, camera: Model3dCameraPose): void =>
  changeNode(board, nodeId, (node) => ({
    ...node,
    metadata: { ...node.metadata, model3d: { ...model3dOf(node), camera } },
  }));
