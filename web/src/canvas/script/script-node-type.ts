import { emitCanvasEvent, onCanvasEvent } from "../../generation/shared/canvas-events.ts";
import { isFields } from "../../lib/fields.ts";
import { getNodeTypeDefinition, registerNodeTypes } from "../../project/model/node-registry.ts";
import { SCRIPT_NODE_TYPE } from "../../types/script.ts";
import type { Board } from "../open/board.ts";
import { ScriptCard } from "./script-card.tsx";

/** The name by which plug-ins open a script too. */
const OPEN = "open-script-studio";

/** Gives the script its face. Until the canvas is loaded, the type is known without one. */
export function showScripts(): void {
  const definition = getNodeTypeDefinition(SCRIPT_NODE_TYPE);
  if (!definition || definition.Content) return;
  registerNodeTypes([
    {
      ...definition,
      // Its title follows the language.
      get title() {
        return definition.title;
      },
      Content: ScriptCard,
      onDoubleClick({ node }) {
        emitCanvasEvent(OPEN, { nodeId: node.id });
        return true;
      },
    },
  ]);
}

/** Opens the scripts of a canvas when they are asked for. Returns how to stop. */
export const openScriptsOn = (board: Board): (() => void) =>
  onCanvasEvent(OPEN, (payload) => {
    const nodeId = isFields(payload) && typeof payload.nodeId === "string" ? payload.nodeId : "";
    if (board.node(nodeId)?.type === SCRIPT_NODE_TYPE) board.set({ editor: { kind: "script-studio", nodeId } });
  });
