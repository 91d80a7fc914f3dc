import { useCanvas } from "../open/canvas-context.ts";

/** Names a reference as the user does: by its node, or by its asset of the library. */
export function useSourceTitle(): (reference: { id: string; name: string }) => string {
  const { board } = useCanvas();
  // One picture of several is known by its node's id and its own.
  return ({ id, name }) => board.node(id.split(":")[0] ?? id)?.title || name.replace(/\.\w+$/, "");
}
