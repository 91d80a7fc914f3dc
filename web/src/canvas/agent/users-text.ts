import { scriptOf } from "../../project/model/script-node.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { lentCanvas } from "../open/canvas-host.ts";

export const USER_IS_WRITING =
  "用户正在编辑这段文字，为避免覆盖未作修改；请稍后用 canvas_get_state 重新读取，再按最新内容修改";

const reads = new Map<string, number>();

/** The agent has read a canvas as it was at that time, by `performance.now()`. */
export const noteRead = (canvasId: string, at: number): void => void reads.set(canvasId, at);

/** What stands where letters were typed under that name. */
function textAt(nodes: readonly CanvasNode[], field: string): unknown {
  const node = nodes.find(({ id }) => field.startsWith(`${id}:`));
  if (!node) return undefined;
  const name = field.slice(node.id.length + 1);
  const { content, texts, prompt, composerContent } = node.metadata;
  const script = scriptOf(node);
  if (!script) return name === "text" ? [content, texts] : [prompt, composerContent];
  const shot = script.output.shots.find(({ shotId }) => name.startsWith(`${shotId}:`));
  if (!shot) return name === "globalStyle" && script.globalStyle;
  const part = name.slice(shot.shotId.length + 1);
  return part === "description" ? [shot.description, shot.descriptionRich] : shot[part as keyof typeof shot];
}

/**
 * Tells changes that write over what the user is writing, or has written since that time; nothing when there is none.
 * What the agent has read since he wrote it may be changed.
 */
export function guardUsersText(
  canvasId: string,
  since?: number,
): ((before: readonly CanvasNode[], after: readonly CanvasNode[]) => boolean) | undefined {
  const readAt = reads.get(canvasId) ?? 0;
  const unread = (lentCanvas(canvasId)?.typing(since) ?? []).filter(({ at }) => at >= readAt);
  if (unread.length === 0) return undefined;
  const seen = (nodes: readonly CanvasNode[]) => JSON.stringify(unread.map(({ field }) => textAt(nodes, field)));
  return (before, after) => seen(before) !== seen(after);
}
