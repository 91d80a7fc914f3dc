/*
 * Turns the nodes of a canvas into the rows of the elements list and words the title and summary
 * of a row. Filtering comes first, then the matching members are gathered by group, and a last
 * pass in canvas order places them below their groups. Nothing here changes the nodes or keeps
 * state.
 */
import { knownNode } from "../../../project/model/node-fields.ts";
import { getNodeTypeDefinition } from "../../../project/model/node-registry.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import { type MessageKey, translate } from "../../../ui/i18n/runtime.ts";

/**
 * A type that is missing here, such as "script", appears under "all" alone.
 */
export const TYPE_FILTERS = ["all", "image", "video", "text", "audio", "config", "group"] as const;
export type TypeFilter = (typeof TYPE_FILTERS)[number];

export interface ElementRow {
  node: CanvasNode;
  /** Stands below its group. */
  isMember: boolean;
  /** Whether a group's matching members can be folded, and are. */
  fold?: "open" | "folded";
}
export interface ElementFilter {
  type: TypeFilter;
  query: string;
  folded: ReadonlySet<string>;
}

/** What stands in a medium's content is an address, in which nobody looks for anything. */
const ADDRESS = /^(?:blob|data|https?|pfile):/;
/**
 * A text node keeps its content even if it begins like an address, because there it is what the
 * user wrote.
 */
const textsOf = ({ type, title, metadata: { content = "", prompt } }: CanvasNode): string =>
  [title, type !== "text" && ADDRESS.test(content) ? "" : content, prompt].filter(Boolean).join(" ").toLowerCase();

/** The rows of the list, and all nodes that the filter means, folded or not. */
export function listElements(
  nodes: readonly CanvasNode[],
  { type, query, folded }: ElementFilter,
): { rows: ElementRow[]; matching: CanvasNode[] } {
  // A query of nothing but spaces becomes empty and so filters nothing.
  const wanted = query.trim().toLowerCase();
  const matching = nodes.filter(
    (node) => (type === "all" || node.type === type) && (!wanted || textsOf(knownNode(node)).includes(wanted)),
  );
  const matches = new Set(matching);
  const groups = new Map<string, CanvasNode[]>();
  // Groups are entered before any member is placed, since a member may come before its group among
  // the nodes.
  for (const node of nodes) if (node.type === "group") groups.set(node.id, []);
  // Undefined means that the node stands by itself: it is a group, has no group, or names one that
  // is gone. Groups are thus never placed inside groups.
  const membersOf = ({ type: own, metadata }: CanvasNode) =>
    own !== "group" && metadata.groupId ? groups.get(metadata.groupId) : undefined;
  // Only matching members are gathered, in canvas order.
  for (const node of matching) membersOf(node)?.push(node);

  const rows = nodes.flatMap((node): ElementRow[] => {
    // Members are skipped here, as their group brings them along. Cat, Pets, Dog, with both
    // animals in Pets, become Pets, Cat, Dog.
    if (membersOf(node)) return [];
    const members = groups.get(node.id) ?? [];
    // Without matching members a group is an ordinary row, shown if it matches itself and without
    // a fold. With some it is shown even when it doesn't match.
    if (members.length === 0) return matches.has(node) ? [{ node, isMember: false }] : [];
    const isFolded = folded.has(node.id);
    const group: ElementRow = { node, isMember: false, fold: isFolded ? "folded" : "open" };
    return isFolded ? [group] : [group, ...members.map((member) => ({ node: member, isMember: true }))];
  });
  return { rows, matching };
}

const EMPTY: Readonly<Record<string, MessageKey>> = {
  image: "canvas.node.emptyImage",
  video: "canvas.node.emptyVideo",
  audio: "canvas.node.emptyAudio",
};

export const elementTitle = ({ title, type }: CanvasNode): string =>
  title || getNodeTypeDefinition(type)?.title || translate("canvas.node.untitled");

/** The second line of a row. */
export function elementSummary({ type, metadata }: CanvasNode): string {
  const { content, prompt, naturalWidth, naturalHeight, script } = metadata;
  if (type === "text") return content || prompt || "";
  // A script that has no output yet counts as 0 shots.
  if (type === "script")
    return translate("canvas.scriptNode.shotsCount", { count: script?.output?.shots?.length ?? 0 });
  const empty = EMPTY[type];
  // Types outside the table above are described by their registered title, or by the bare type
  // name.
  if (!empty) return getNodeTypeDefinition(type)?.title ?? type;
  if (!content) return translate(metadata.status === "loading" ? "canvas.node.generating" : empty);
  // A size of 0 counts as unknown, and audio has none to show.
  const isSized = type !== "audio" && naturalWidth && naturalHeight;
  return isSized ? `${naturalWidth} × ${naturalHeight}` : translate("canvas.node.statusReady");
}
