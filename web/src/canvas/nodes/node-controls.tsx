import { ConnectionCreateMenu, NodeCreateMenu } from "../page/menus/create-menus.tsx";
import { NodeContextMenu } from "../page/menus/node-context-menu.tsx";
import { CanvasBottomToolbar } from "../surface/bottom-toolbar.tsx";
import { EditorHost } from "./editor-host.tsx";
import { NodeToolbar } from "./toolbar/node-toolbar.tsx";

/** Bars, menus and dialogs that work on the nodes of the open canvas. */
export const NodeControls = () => (
  <>
    <NodeToolbar />
    <CanvasBottomToolbar />
    <NodeContextMenu />
    <NodeCreateMenu />
    <ConnectionCreateMenu />
    <EditorHost />
  </>
);
