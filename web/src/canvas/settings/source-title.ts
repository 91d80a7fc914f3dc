import { useCanvas } from "../page/canvas-context.ts";

/** Names a reference as the user does: by its node, or by its asset of the library. */
export function useSourceTitle(): (reference: { id: string; name: string }) => string {
  const { document } = useCanvas();
  // One picture of several is known by its node's id and its own.
  return ({ id, name }) => document.node(id.split(":")[0] ?? id)?.title || name.replace(/\.\w+$/, "");
}
