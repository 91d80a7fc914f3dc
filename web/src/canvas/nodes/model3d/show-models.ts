import { model3dOf } from "../../../project/media/model3d-views.ts";
import { MODEL3D_NODE_TYPE } from "../../../project/model/builtin-node-types.ts";
import { getNodeTypeDefinition, registerNodeTypes } from "../../../project/model/node-registry.ts";
import { Model3dBody } from "./model3d-body.tsx";

/** Gives 3D nodes their face. Until the canvas is loaded, the type is known without one. */
export function showModels(): void {
  const definition = getNodeTypeDefinition(MODEL3D_NODE_TYPE);
  if (!definition || definition.Content) return;
  registerNodeTypes([
    {
      ...definition,
      // Its title follows the language.
      get title() {
        return definition.title;
      },
      Content: Model3dBody,
      onDoubleClick(ctx) {
        const { content, storageKey, assetRef } = model3dOf(ctx.node);
        if (content || storageKey || assetRef) ctx.open3dPreview();
        return true;
      },
    },
  ]);
}
