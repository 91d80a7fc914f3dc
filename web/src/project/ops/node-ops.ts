/*
 * Turns operations on the canvas, whose fields may hold any value, into new nodes, connections and
 * selections. A handler checks its operation against the canvas it is given and returns an
 * outcome: applied with the parts that change, skipped, or invalid with a reason. The canvas
 * itself is not written to; arrays and nodes are copied, so a refusal in the middle of a handler
 * leaves nothing half done. Metadata from an operation goes through withGiven, which reads it,
 * merges it and lets keepRuns restore what runs have written. Placement works from the selection
 * that the list began with, since adding a node moves the selection.
 */
import { randomId } from "../../lib/ids.ts";
import { type CanvasNode, CanvasNodeType, type GenerationMode, type NodeMetadata } from "../../types/canvas.ts";
import { isOwnNodeType, readNodeMetadata } from "../model/node-fields.ts";
import { hasNodeType } from "../model/node-registry.ts";
import { withText } from "../model/node-results.ts";
import { getNodeTypePreset, isBuiltinNodeType } from "../model/node-types.ts";
import { withPrimaryItem } from "../model/stack-face.ts";
import { type CanvasOp, type Fields, isFields, isText, textsIn, toFiniteNumber, toPoint } from "./canvas-op.ts";
import { keepRuns, keptFields } from "./keep-runs.ts";
import { boundingBoxOf, clearOf, findFreeNodePosition, rectOf, uncoveringSpot } from "./node-placement.ts";
import { applied, idText, invalid, missingNode, type OpHandler, skipped } from "./outcome.ts";

const BAD_GEOMETRY = "节点的位置和尺寸必须是有限数字";
const isAbsent = (value: unknown) => value === undefined || value === null;
/**
 * A type outside this set, such as a group, starts without model settings.
 */
const MODEL_NODE_TYPES: ReadonlySet<string> = new Set(["config", "image", "video", "audio", "text"]);

/** The side a node gets: its own when it is a number, the standard one for none or 0, nothing for a wrong one. */
function sideOf(value: unknown, standard: number): number | undefined {
  // For a standard of 480, null, a missing value and 0 all give 480, "300" gives 300, and -5 gives
  // nothing, which the callers answer with BAD_GEOMETRY.
  if (isAbsent(value)) return standard;
  const side = toFiniteNumber(value);
  return side === 0 ? standard : side !== undefined && side > 0 ? side : undefined;
}

function freeId(nodes: readonly CanvasNode[], id: string): string {
  // The suffix is added only to an id that is taken, so ids made from time and index stay as they
  // are otherwise.
  return nodes.some((node) => node.id === id) ? `${id}-${randomId(5)}` : id;
}

/** The model settings that a new node starts with. The mode only chooses the model. */
function modelSettings(type: string, metadata: Fields, defaults: Parameters<OpHandler>[2]["modelDefaults"]) {
  // Spreading undefined adds nothing, so the caller needs no case of its own for nodes without
  // settings.
  if (!defaults || !MODEL_NODE_TYPES.has(type)) return undefined;
  // A config node has no mode in its type and asks for the image defaults, unless its metadata
  // names a mode. A text node with generationMode "video" asks for those of video.
  const own = type === "video" || type === "audio" || type === "text" ? type : "image";
  const mode = isText(metadata.generationMode) ? (metadata.generationMode as GenerationMode) : own;
  return defaults(mode, isText(metadata.model) ? metadata.model : undefined);
}

const wrongFields = (fields: Iterable<string>) => `metadata 中这些字段的值无效：${[...fields].join("、")}`;

/** What is there, with what is given in its place. Lists are replaced whole. */
const merged = (before: unknown, given: unknown): unknown =>
  isFields(before) && isFields(given)
    ? {
        ...before,
        ...Object.fromEntries(Object.entries(given).map(([name, value]) => [name, merged(before[name], value)])),
      }
    : given;

/** Of these a model writes only what it changes: with the rest, shots and their links or a file would be gone. */
const CHANGED_IN_PART = ["script", "model3d"];

/** Beside another file, what was kept of the one before would still be shown. */
const namesFile = (given: unknown) =>
  isFields(given) && ["assetRef", "storageKey", "content"].some((field) => field in given);

/** A node's metadata with those that an operation gives it, or why it can't have them. */
function withGiven(type: string, before: NodeMetadata, given: NodeMetadata): NodeMetadata | string {
  // Filled by the callback of the second read below, so the reason can name all the reported
  // fields at once.
  const wrong = new Set<string>();
  // Read without a callback: what is wrong in the old metadata is not blamed on the operation.
  const known = readNodeMetadata(type, before);
  // A part that names a file is left out here and so replaces the old one whole. For node types
  // that aren't our own nothing is merged in depth.
  const parts = isOwnNodeType(type)
    ? CHANGED_IN_PART.filter((field) => field in given && !namesFile(given[field]))
    : [];
  // Given { imageGen: { size: "9:16" } } inside a template, the merge keeps the template's
  // shotCount and the model beside the size. Without an earlier value, what is given is taken as
  // it is.
  const whole = Object.fromEntries(parts.map((field) => [field, merged(known[field], given[field])]));
  // The order counts: the merged parts come last, or the bare part in the given metadata would
  // replace the full one.
  const metadata = readNodeMetadata(type, { ...known, ...given, ...whole }, (field) => wrong.add(field));
  // One wrong field refuses all of them, so an operation's metadata is not written in part.
  return wrong.size > 0 ? wrongFields(wrong) : keepRuns(type, known, metadata);
}

/** What an agent has to know of an operation that was applied, though not all as it was asked for. */
function noteOf({ metadata }: CanvasNode, given: NodeMetadata, missingType?: string): string | undefined {
  // Compares what was asked with what the node holds now: status "idle" for a video whose order is
  // still open leaves "error" there, and the note names status.
  const kept = keptFields(given, metadata);
  const notes = [
    missingType && `没有 ${missingType} 类型的节点，以 text 节点代替`,
    kept.length > 0 && `${kept.join("、")} 由生成任务写入，未更改`,
  ];
  // An empty text becomes undefined, so an operation that took effect in full carries no note.
  return notes.filter(Boolean).join("；") || undefined;
}

export const addNode: OpHandler = (canvas, op, { opIndex, initial, modelDefaults }) => {
  if (!isAbsent(op.id) && !isText(op.id)) return invalid("add_node.id 必须是文本");
  // Skipped, not renamed: a caller that repeats its list gets no second copy of the node.
  if (op.id && canvas.nodes.some(({ id }) => id === op.id)) return skipped(`节点 id 已存在：${op.id}`);
  const { nodeType } = op;
  // An unknown type still gives a node, of type text, and the note says so. A missing nodeType
  // gives the same without a note.
  const isKnown = isText(nodeType) && (isBuiltinNodeType(nodeType) || hasNodeType(nodeType));
  const type = isKnown ? nodeType : CanvasNodeType.Text;
  const preset = getNodeTypePreset(type);
  const [width, height] = [sideOf(op.width, preset.width), sideOf(op.height, preset.height)];
  if (width === undefined || height === undefined) return invalid(BAD_GEOMETRY);

  // One of the three is enough to count as a place. With x 5 alone the node stands at (5, 0).
  const hasPoint = !isAbsent(op.position) || !isAbsent(op.x) || !isAbsent(op.y);
  const findSpot = () => {
    // Beside what it is made of, or else beside what was selected before the list, whatever that has selected since.
    const referenceNodeIds = textsIn(op.anchorNodeIds).filter((id) => canvas.nodes.some((node) => node.id === id));
    // findFreeNodePosition takes references and selection together as one anchor. Were the
    // selection kept beside a reference, the node would be placed beside the box around both.
    const selectedNodeIds = referenceNodeIds.length > 0 ? [] : initial.selectedNodeIds;
    const state = { ...canvas, selectedNodeIds, viewportSize: initial.viewportSize };
    const spot = findFreeNodePosition(state, { width, height }, { referenceNodeIds });
    // The first search only avoids overlapping the bare nodes. This one also keeps 16 free at the
    // sides and 28 above and below, so that no title is hidden.
    return uncoveringSpot(canvas.nodes, spot, { width, height });
  };
  const position = hasPoint ? toPoint(op.position ?? { x: op.x ?? 0, y: op.y ?? 0 }) : findSpot();
  if (!position) return invalid(BAD_GEOMETRY);

  const given = isFields(op.metadata) ? op.metadata : {};
  const settings = modelSettings(type, given, modelDefaults);
  // Later layers win: the preset, then the model's settings, then what was given. As the first two
  // hold no order, keepRuns strips a remoteTask or isSubmitting that the operation brings for one
  // of our own types.
  const metadata = withGiven(type, { ...preset.metadata, ...settings }, given);
  // withGiven returns either metadata or a text that says why not, so a text here means refusal.
  if (isText(metadata)) return invalid(metadata);
  const node: CanvasNode = {
    id: op.id || freeId(canvas.nodes, `${type}-${Date.now()}-${opIndex}`),
    type,
    title: isText(op.title) ? op.title : preset.title,
    position,
    width,
    height,
    metadata,
  };
  const note = noteOf(node, given, isText(nodeType) && !isKnown ? nodeType : undefined);
  // The new node becomes the selection, which is why findSpot looks at the initial one.
  return applied({ nodes: [...canvas.nodes, node], selectedNodeIds: [node.id] }, [node.id], note);
};

export const addTextNodes: OpHandler = (canvas, op, { opIndex, initial }) => {
  const { items } = op;
  if (!Array.isArray(items) || items.length === 0) return invalid("add_text_nodes.items 不能为空");
  // One item without text refuses the whole list, before a node is made.
  if (!items.every((item) => isFields(item) && isText(item.text))) return invalid("add_text_nodes.items 缺少 text");
  const preset = getNodeTypePreset(CanvasNodeType.Text);
  const state = { ...canvas, selectedNodeIds: initial.selectedNodeIds, viewportSize: initial.viewportSize };
  // A negative gap counts as 0, so it can't push nodes over each other.
  const gap = Math.max(0, toFiniteNumber(op.gap) ?? 24);
  // Unlike sideOf this refuses nothing: a wrong side, even a number written as text, falls back to
  // the standard one.
  const sizeOf = (value: unknown, standard: number) =>
    typeof value === "number" && Number.isFinite(value) && value > 0 ? value : standard;
  const now = Date.now();
  // Runs from (0, 0), as the block is laid out first and moved to its place below. It changes in
  // place, so each node takes a copy.
  const cursor = { x: 0, y: 0 };
  const laidOut = items.map((item: Fields, index): CanvasNode => {
    const node: CanvasNode = {
      id: freeId(canvas.nodes, `text-${now}-${opIndex}-${index}`),
      type: CanvasNodeType.Text,
      title: isText(item.title) ? item.title : preset.title,
      position: { ...cursor },
      width: sizeOf(item.width, preset.width),
      height: sizeOf(item.height, preset.height),
      metadata: { ...preset.metadata, content: String(item.text) },
    };
    // Any direction but "row" makes a column. Widths of 50, 340 and 340 with a gap of 10 start at
    // x 0, 60 and 410.
    if (op.direction === "row") cursor.x += node.width + gap;
    else cursor.y += node.height + gap;
    return node;
  });
  const { width, height } = boundingBoxOf(laidOut.map(rectOf)) ?? preset;
  // The corner is searched for a single node of standard size, then the area grows to that of the
  // whole block, which may cover something again.
  const area = { ...findFreeNodePosition(state, preset), width, height };
  // The block moves across its own direction: a row goes down and a column goes right. A node from
  // y 300 to 400 in the way of a row sends it to 400 + 48 = 448.
  const start = clearOf(canvas.nodes, area, op.direction === "row" ? "down" : "right");
  const nodes = laidOut.map((node) => {
    const { x, y } = node.position;
    return { ...node, position: { x: start.x + x, y: start.y + y } };
  });
  return applied(
    { nodes: [...canvas.nodes, ...nodes] },
    nodes.map(({ id }) => id),
  );
};

/** The node's new place and size; nothing when one of them is no number. A point may name one side only. */
function patchedGeometry(node: CanvasNode, patch: Fields): Partial<CanvasNode> | undefined {
  // The node's own sides are the standard here, so a missing side or 0 leaves the size as it is.
  const [width, height] = [sideOf(patch.width, node.width), sideOf(patch.height, node.height)];
  const point = isAbsent(patch.position) ? {} : patch.position;
  // A side that isn't named comes from the node: { x: "9" } on a node at (1, 2) gives (9, 2). A
  // position that isn't an object ends as bad geometry.
  const position = isFields(point) && toPoint({ x: point.x ?? node.position.x, y: point.y ?? node.position.y });
  return position && width !== undefined && height !== undefined ? { position, width, height } : undefined;
}

/** What belongs to the entry of a stack that was chosen comes along, as by hand. Or why the node can't show it. */
function withChosen(node: CanvasNode, before: NodeMetadata): CanvasNode | string {
  const field = node.type === CanvasNodeType.Text ? "primaryTextId" : "primaryImageId";
  const id = node.metadata[field];
  // Only a choice that this operation changes counts. Otherwise each later patch would put the
  // entry's file and shape back over the node's own.
  if (!id || id === before[field] || !isOwnNodeType(node.type)) return node;
  const shown = withPrimaryItem(node, id);
  // Getting the very same node back means that the entry can't be shown, as with a picture that
  // has failed.
  return shown === node ? wrongFields([field]) : shown;
}

export const updateNode: OpHandler = (canvas, op) => {
  // An unknown id gives -1, and nodes[-1] is undefined, which the check below catches.
  const index = canvas.nodes.findIndex(({ id }) => id === op.id);
  const node = canvas.nodes[index];
  if (!node) return missingNode(op.id);
  const patch = isFields(op.patch) ? op.patch : {};
  // What a node is can't be patched: a node without a text id or type would make all projects unreadable.
  const { id: _id, type: _type, generationContract: _contract, title, metadata, ...rest } = patch;
  // Metadata may come inside the patch or beside it. Where both name a field, the one beside it
  // wins.
  const given: NodeMetadata = { ...(isFields(metadata) && metadata), ...(isFields(op.metadata) && op.metadata) };
  const merged = withGiven(node.type, node.metadata, given);
  if (isText(merged)) return invalid(merged);
  // Text written without a list of texts also belongs in the stack's entry, or the entry would
  // keep the old words. When texts are given too, both are taken as they are.
  const isWritten = node.type === CanvasNodeType.Text && "content" in given && !given.texts;
  const written: CanvasNode = { ...node, metadata: isWritten ? withText(merged, merged.content ?? "") : merged };
  // Must follow the writing: showing a chosen entry takes its words, so new words have to be in
  // that entry by then.
  const shown = withChosen(written, node.metadata);
  if (isText(shown)) return invalid(shown);
  // Based on the node after the choice, whose shape may have changed. Sides named in the patch
  // still win over that.
  const geometry = patchedGeometry(shown, patch);
  if (!geometry) return invalid(BAD_GEOMETRY);
  // The rest still holds the raw position and sides of the patch, so the checked geometry has to
  // be spread after it.
  const changed: CanvasNode = { ...shown, ...rest, ...geometry, title: isText(title) ? title : node.title };
  return applied({ nodes: canvas.nodes.with(index, changed) }, [node.id], noteOf(changed, given));
};

/** The ids that an operation names: a list, even an empty one, hides the single id. */
function idsOf(op: CanvasOp): string[] | undefined {
  // Something that isn't a list gives undefined, which is invalid. An empty list names nothing,
  // and the callers skip it.
  if (!isAbsent(op.ids)) return Array.isArray(op.ids) ? textsIn(op.ids) : undefined;
  return isText(op.id) ? [op.id] : [];
}

export const deleteNode: OpHandler = (canvas, op) => {
  const named = idsOf(op);
  if (!named) return invalid("delete_node.ids 必须是列表");
  // The type counts only when neither ids nor id is there, so an empty list of ids doesn't delete
  // all nodes of a type.
  const isByType = isAbsent(op.ids) && isAbsent(op.id) && isText(op.nodeType);
  const ids = new Set(isByType ? canvas.nodes.filter(({ type }) => type === op.nodeType).map(({ id }) => id) : named);
  // One id that is found is enough to go on. The receipt lists those found, in canvas order, and
  // unknown ones are passed over.
  const gone = canvas.nodes.filter(({ id }) => ids.has(id)).map(({ id }) => id);
  if (gone.length === 0) return skipped(`节点不存在：${[...ids].join("、") || "（未指定 id）"}`);
  return applied(
    {
      nodes: canvas.nodes.filter(({ id }) => !ids.has(id)),
      connections: canvas.connections.filter(({ fromNodeId, toNodeId }) => !ids.has(fromNodeId) && !ids.has(toNodeId)),
      selectedNodeIds: canvas.selectedNodeIds.filter((id) => !ids.has(id)),
    },
    gone,
  );
};

export const deleteConnections: OpHandler = (canvas, op) => {
  // Only a real true clears everything, not "true" or 1.
  if (op.all === true) return applied({ connections: [] });
  const named = idsOf(op);
  if (!named) return invalid("delete_connections.ids 必须是列表");
  if (named.length === 0) return skipped("未指定要删除的连线 id");
  const connections = canvas.connections.filter(({ id }) => !named.includes(id));
  // An equal length means that no id matched. One match is enough to apply.
  if (connections.length === canvas.connections.length) return skipped(`连线不存在：${named.join("、")}`);
  return applied({ connections });
};

export const connectNodes: OpHandler = (canvas, op) => {
  const { fromNodeId, toNodeId } = op;
  if (!isText(fromNodeId) || !isText(toNodeId) || !fromNodeId || !toNodeId) {
    return invalid("connect_nodes 缺少 fromNodeId/toNodeId");
  }
  const missing = [fromNodeId, toNodeId].filter((id) => !canvas.nodes.some((node) => node.id === id));
  // The set names an unknown id once when both ends use it.
  if (missing.length > 0) return skipped(`节点不存在：${[...new Set(missing)].join("、")}`);
  if (fromNodeId === toNodeId) return skipped("节点不能连接自身");
  // Direction matters: a link from a to b doesn't stand in the way of one from b to a.
  if (canvas.connections.some((one) => one.fromNodeId === fromNodeId && one.toNodeId === toNodeId)) {
    return skipped("连线已存在");
  }
  // A taken or empty id is replaced by a random one instead of refusing the link.
  const isFree = isText(op.id) && op.id && !canvas.connections.some(({ id }) => id === op.id);
  const connection = { id: isFree ? String(op.id) : randomId(), fromNodeId, toNodeId };
  return applied({ connections: [...canvas.connections, connection] });
};

export const set3dCamera: OpHandler = (canvas, op) => {
  const index = canvas.nodes.findIndex(({ id }) => id === op.nodeId);
  const node = canvas.nodes[index];
  if (!node) return missingNode(op.nodeId);
  if (node.type !== "3d") return skipped(`节点不是 3D 节点：${idText(op.nodeId)}`);
  const camera = isFields(op.camera) ? op.camera : {};
  // Numbers written as text fail here on purpose of storage: the camera is kept as it was given,
  // without conversion.
  const isValid = ["azimuth", "elevation", "distanceRatio"].every((field) => Number.isFinite(camera[field]));
  if (!isValid || Number(camera.distanceRatio) <= 0) return skipped("摄像机参数非法");
  const { model3d } = node.metadata;
  // The camera is replaced whole, while the model's other fields, such as its name, stay.
  const metadata = { ...node.metadata, model3d: { ...(isFields(model3d) && model3d), camera } };
  return applied({ nodes: canvas.nodes.with(index, { ...node, metadata }) }, [node.id]);
};

export const selectNodes: OpHandler = (canvas, op) => {
  if (!Array.isArray(op.ids)) return invalid("select_nodes 需要 ids 字段");
  // An empty list clears the selection, whereas one with only unknown ids is skipped and leaves it
  // alone.
  if (op.ids.length === 0) return applied({ selectedNodeIds: [] });
  const wanted = new Set(textsIn(op.ids));
  const present = new Set(canvas.nodes.filter(({ id }) => wanted.has(id)).map(({ id }) => id));
  // Keeps the order of the request, not that of the canvas, with each id once.
  const ids = [...wanted].filter((id) => present.has(id));
  return ids.length === 0 ? skipped("节点不存在") : applied({ selectedNodeIds: ids }, ids);
};
