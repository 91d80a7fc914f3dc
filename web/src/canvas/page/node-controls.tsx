import { EditorHost } from "../nodes/editor-host.tsx";
import { NodeToolbar } from "../nodes/toolbar/node-toolbar.tsx";
import { CanvasBottomToolbar } from "../surface/bottom-toolbar.tsx";
import { ConnectionCreateMenu, NodeCreateMenu } from "./menus/create-menus.tsx";
import { NodeContextMenu } from "./menus/node-context-menu.tsx";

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
