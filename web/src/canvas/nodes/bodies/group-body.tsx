/*
 * Draws a group's heading: its title, or the general name when that is empty, and how many members
 * it has.
 */
import { Group } from "lucide-react";
import { GROUP_FIT_PADDING } from "../../../project/graph/groups.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { useCanvas, useCanvasState } from "../../open/canvas-context.ts";

export function GroupBody({ node }: { node: CanvasNode }) {
  const { t } = useTranslation();
  const { derived } = useCanvas();
  // Counted from the canvas state through the derived lookup, since the node passed in isn't asked
  // for its members here.
  const count = useCanvasState((state) => derived.groupMembers(state, node.id).length);
  // No higher than the room that members keep from the group's edge: they would hide the name.
  return (
    <div
      className="pointer-events-none flex items-center gap-2 px-4 text-(--node-label) text-sm"
      style={{ height: GROUP_FIT_PADDING }}
    >
      <Group className="size-4 shrink-0" aria-hidden />
      <span className="truncate font-medium">{node.title || t("canvas.node.group")}</span>
      <span className="shrink-0 text-(--node-placeholder) text-xs">{t("canvas.node.nodeCount", { count })}</span>
    </div>
  );
}
