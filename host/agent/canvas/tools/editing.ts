/*
 * Builds the tools that edit the canvas directly: creating, updating, deleting and connecting
 * nodes, and setting selection and viewport. A run turns its arguments into canvas operations,
 * emits them as one batch and words the receipts as the reply for the model. Some runs first look
 * a node up in a snapshot and answer with a plain message, emitting nothing, when the request
 * cannot be carried out. The low-level apply tool takes ready operations but refuses the same
 * config nodes as the create tool. The generation tools reuse the messages and small helpers
 * exported here.
 */
import { fieldsOf } from "#lib/agent/plain.ts";
import type { AgentCanvasOp } from "#lib/desktop/agent-canvas.ts";
import type { Viewport } from "../../../../web/src/types/canvas.ts";
import { providerOptions } from "./generation-parameters.ts";
import {
  type CanvasTools,
  defineTool,
  fields,
  filledText,
  listOf,
  number,
  oneOf,
  outcomeText,
  record,
  text,
} from "./tool.ts";

type Fields = Record<string, unknown>;
const NO_CONFIG = "Agent 不支持创建 Config 节点；请使用对应的语义生成工具";
/**
 * Shared with the run tool in generation.ts, so that a refused config node is explained in the
 * same words on both paths.
 */
export const CONFIG_IS_MANUAL = "Agent 不支持触发 Config 节点；请由用户在画布中手动运行";
export const VIEWS_ARE_CHOSEN =
  'Agent 不能直接触发 3D 节点生成；请使用 canvas_generate_node，并通过 reference3dSelections 为每个节点传入一项 { nodeId, view }，多视角使用 view: "all"';

export function createEditingTools({ snapshot, emit }: CanvasTools) {
  // Takes a new snapshot on every call, so a lookup after an emit does not rely on a node list
  // read before it. An unknown id gives undefined; callers must handle that.
  const nodeOf = (nodeId: unknown) => snapshot().nodes.find(({ id }) => id === nodeId);
  // The applied text is passed along with the receipts, so outcomeText decides the final wording
  // and the text is not a promise of success by itself.
  const send = async (ops: readonly AgentCanvasOp[], applied: string) => outcomeText(await emit(ops), applied);

  return {
    create: defineTool<{
      nodeType: string;
      title?: string;
      x?: number;
      y?: number;
      width?: number;
      height?: number;
      metadata?: Fields;
    }>({
      name: "canvas_create_node",
      label: "创建节点",
      description:
        "创建普通节点（text/image/video/audio 或 plugin 节点）。x/y 给绝对坐标，否则自动布局。Agent 不创建 Config 节点；带 prompt 的生成使用 canvas_generate_node 或 canvas_generate_text。",
      promptSnippet: "创建普通节点（text/image/video/audio 或 plugin 节点）；Config 仅供用户手动创建。",
      parameters: fields(
        {
          nodeType: { ...text("text、image、video、audio 或 plugin 节点类型"), pattern: "^[a-zA-Z][a-zA-Z0-9_.:-]*$" },
          title: text(),
          x: number(),
          y: number(),
          width: number(),
          height: number(),
          metadata: { ...record, description: "文本节点的正文为 content" },
        },
        ["nodeType"],
      ),
      changes: true,
      // The rest parameter place gathers x and y, which positionOf turns into one position.
      async run({ nodeType, title, width, height, metadata, ...place }) {
        // The nodeType pattern in the schema lets "config" through, so the refusal has to happen
        // here, before anything is emitted.
        if (nodeType === "config") return NO_CONFIG;
        // An empty title becomes undefined, and given then drops it together with the other absent
        // fields, so the operation carries no empty title.
        const node = { title: title || undefined, position: positionOf(place), width, height, metadata };
        const receipts = await emit([{ type: "add_node", nodeType, ...given(node) }]);
        // Names the type that the canvas holds after the emit, found through the first node id of
        // the first receipt. If there is no such id or node, the requested type is used.
        const made = nodeOf(receipts[0]?.nodeIds?.[0])?.type ?? nodeType;
        return outcomeText(receipts, `已创建 ${made} 节点`);
      },
    }),

    createTexts: defineTool<{
      items: { text: string; title?: string; width?: number; height?: number }[];
      gap?: number;
      direction?: "row" | "column";
    }>({
      name: "canvas_create_text_nodes",
      label: "批量创建文本节点",
      description:
        "批量创建文本节点（text 为正文，title 为标题，只在选中时显示：要让人看到的字都写进 text）。适合标题/段落/脚本/说明等。direction=row/column 控制排列方向。",
      promptSnippet: "批量创建文本节点（text 为正文，title 为标题），可指定排列方向。",
      parameters: fields(
        {
          items: listOf(fields({ text: text(), title: text(), width: number(), height: number() }, ["text"]), {
            minItems: 1,
          }),
          gap: number(undefined, { default: 24 }),
          direction: oneOf(["row", "column"]),
        },
        ["items"],
      ),
      changes: true,
      run({ items, ...layout }) {
        // Takes title out and puts it back only when it is not empty; width, height and text pass
        // through as they came. The layout fields gap and direction belong to the operation and
        // not to its items.
        const texts = items.map(({ title, ...item }) => ({ ...item, ...(title && { title }) }));
        return send([{ type: "add_text_nodes", items: texts, ...layout }], `已批量创建 ${items.length} 个文本节点`);
      },
    }),

    update: defineTool<{
      id: string;
      patch?: Fields & { position?: { x?: number; y?: number }; dx?: number; dy?: number };
      metadata?: Fields;
      providerOptions?: Fields;
    }>({
      name: "canvas_update_node",
      label: "更新节点",
      description:
        "更新节点基础字段或 metadata。patch 改 title/position/width/height（坐标支持字符串数字，会自动转）；dx/dy 为相对当前坐标的偏移，与 position 同传时 dx/dy 优先。metadata 改 prompt/model/status 等扩展字段。文本内容请用 canvas_update_node_text。",
      promptSnippet:
        "更新节点 title/position/width/height 或 dx/dy（相对当前坐标偏移，与 position 同传时 dx/dy 优先）或 metadata；文本内容请用 canvas_update_node_text。",
      parameters: fields(
        {
          providerOptions,
          id: text("节点 id，先用 canvas_get_state 获取"),
          patch: fields({
            title: text(),
            position: fields({ x: number(), y: number() }),
            dx: number("相对当前坐标的 X 偏移；与 position.x 同传时 dx 优先"),
            dy: number("相对当前坐标的 Y 偏移；与 position.y 同传时 dy 优先"),
            width: number(),
            height: number(),
          }),
          metadata: record,
        },
        ["id"],
      ),
      changes: true,
      run({ id, patch, metadata, providerOptions }) {
        let changed = patch;
        // Offsets have to be turned into absolute coordinates here, because dx and dy are taken
        // out of the patch before it is sent. A patch without them goes on unchanged and needs no
        // lookup of the node.
        if (patch && (patch.dx !== undefined || patch.dy !== undefined)) {
          const { dx, dy, position, ...rest } = patch;
          const node = nodeOf(id);
          if (!node) return `节点不存在：${id}（dx/dy 相对移动需要已存在的节点）`;
          const { x, y } = node.position;
          // Per axis, an offset wins over a target, and a target wins over the current value. With
          // the node at (100, 50), dx 20 and position {x: 300, y: 80}, x becomes 120 and y becomes
          // 80. With dx alone, y stays 50. An offset of 0 counts as given and keeps the axis where
          // it is.
          const moved = (now: number, by?: number, to = now) => (by === undefined ? to : now + by);
          changed = { ...rest, position: { x: moved(x, dx, position?.x), y: moved(y, dy, position?.y) } };
        }
        // providerOptions is a separate argument with its own schema but is stored inside
        // metadata, where it replaces a key of the same name passed through metadata.
        const written = { ...metadata, ...(providerOptions && { providerOptions }) };
        // Patch and metadata are added only when there is something to write, so a call with just
        // an id yields an operation with neither field. The conditional spreads give a loose type,
        // hence the cast.
        const op = {
          type: "update_node",
          id,
          ...(changed && { patch: changed }),
          ...(Object.keys(written).length > 0 && { metadata: written }),
        } as AgentCanvasOp;
        return send([op], `已更新节点 ${id}`);
      },
    }),

    updateText: defineTool<{ id: string; text: string; title?: string }>({
      name: "canvas_update_node_text",
      label: "更新文本节点",
      description: "更新文本节点内容和标题。仅作用于 Text 类型节点；其它类型请用 canvas_update_node。",
      promptSnippet: "更新 Text 类型节点的内容（content）和标题。",
      parameters: fields({ id: text("文本节点 id"), text: text(), title: text() }, ["id", "text"]),
      changes: true,
      run({ id, text: content, title }) {
        const node = nodeOf(id);
        if (!node) return `节点不存在：${id}`;
        // The new text is written to metadata.content, so a node of another type is refused with a
        // pointer to the general update tool.
        if (node.type !== "text") return `节点 ${id} 不是 Text 类型（当前类型：${node.type}），请用 canvas_update_node`;
        // An absent or empty title leaves the patch empty, so this tool cannot clear a title.
        const patch = title ? { title } : {};
        return send([{ type: "update_node", id, patch, metadata: { content } }], `已更新文本节点 ${id}`);
      },
    }),

    delete: defineTool<{ ids: string[] }>({
      name: "canvas_delete_nodes",
      label: "删除节点",
      description:
        "删除指定节点及相关连线。ids 至少 1 个，先用 canvas_get_state 拿到节点 id。节点存在 failed/timed_out 远端任务时整批拒绝删除：远端可能仍在执行或结果待交付，删除会丢失「重新获取结果」的恢复入口；请保留节点并引导用户手动恢复或删除。",
      promptSnippet: "删除指定节点及相关连线；ids 至少 1 个。",
      parameters: fields({ ids: listOf(filledText(), { minItems: 1 }) }, ["ids"]),
      changes: true,
      // The whole list travels in one delete operation, not one per id, so the canvas receives it
      // as a unit. The number in the reply text is the number of ids passed, duplicates included.
      run: ({ ids }) => send([{ type: "delete_node", ids }], `已删除 ${ids.length} 个节点`),
    }),

    connect: defineTool<{ connections: { fromNodeId: string; toNodeId: string }[] }>({
      name: "canvas_connect_nodes",
      label: "连接节点",
      description: "批量连接节点。每对 {fromNodeId, toNodeId} 形成一条有向边；同向重复会被忽略。",
      promptSnippet: "批量连接节点（有向边），同向重复会被忽略。",
      parameters: fields(
        {
          connections: listOf(fields({ fromNodeId: text(), toNodeId: text() }, ["fromNodeId", "toNodeId"]), {
            minItems: 1,
          }),
        },
        ["connections"],
      ),
      changes: true,
      // Makes one operation per pair but emits them as a single batch. Three pairs give three
      // connect_nodes operations in the order of the argument.
      run: ({ connections }) =>
        send(
          connections.map(({ fromNodeId, toNodeId }) => ({ type: "connect_nodes", fromNodeId, toNodeId })),
          `已连接 ${connections.length} 对节点`,
        ),
    }),

    select: defineTool<{ ids: string[] }>({
      name: "canvas_select_nodes",
      label: "设置选中节点",
      description: "设置画布选中节点。ids 为空数组表示清空选区。",
      promptSnippet: "设置画布选中节点；ids 为空数组表示清空选区。",
      parameters: fields({ ids: listOf(text()) }, ["ids"]),
      changes: true,
      // An empty list is valid here, unlike for deletion, and is sent on to clear the selection.
      run: ({ ids }) => send([{ type: "select_nodes", ids }], `已选中 ${ids.length} 个节点`),
    }),

    viewport: defineTool<{ viewport: Viewport }>({
      name: "canvas_set_viewport",
      label: "设置视口",
      description:
        "调整画布视口。x/y 是世界坐标原点在屏幕上的位置（像素），k 是缩放比例：世界坐标 (a, b) 显示在屏幕的 (x + a·k, y + b·k)。",
      promptSnippet: "调整画布视口：x/y 是世界坐标原点在屏幕上的位置，k 是缩放比例。",
      parameters: fields(
        { viewport: fields({ x: number(), y: number(), k: number("缩放比例，1 表示原始大小") }, ["x", "y", "k"]) },
        ["viewport"],
      ),
      changes: true,
      run: ({ viewport }) => send([{ type: "set_viewport", viewport }], "已调整视口"),
    }),

    apply: defineTool<{ ops?: unknown[] }>({
      name: "canvas_apply_ops",
      label: "应用画布操作",
      description: APPLY_DESCRIPTION,
      promptSnippet: "直接应用一组低级画布操作（add/update/delete 节点，连线，选区，视口）。低层级原语。",
      parameters: fields({ ops: listOf({}) }, ["ops"]),
      changes: true,
      run({ ops = [] }) {
        // Entries may be anything, since the schema does not describe them. What fieldsOf does not
        // accept becomes {}, which lets the checks below read type and nodeId without throwing.
        const listed = ops.map((op) => fieldsOf(op) ?? {});
        // A run operation names its node by id alone, so the type has to be looked up in the
        // snapshot. An id that is not found gives undefined and matches neither refusal below.
        const runs = listed.filter(({ type }) => type === "run_generation").map(({ nodeId }) => nodeOf(nodeId)?.type);
        // These checks come before the send, so one refused entry stops the whole batch: five
        // operations of which one adds a config node result in no change.
        if (listed.some(({ type, nodeType }) => type === "add_node" && nodeType === "config")) return NO_CONFIG;
        if (runs.includes("config")) return CONFIG_IS_MANUAL;
        if (runs.includes("3d")) return VIEWS_ARE_CHOSEN;
        // Sends the original entries and not the listed copies, so the canvas judges exactly what
        // the model wrote and can report malformed entries one by one.
        return send(ops as AgentCanvasOp[], `已应用 ${ops.length} 条操作`);
      },
    }),
  };
}

/**
 * Read when createEditingTools is called, which is why it may stand below that function. Calling
 * the factory while this module is still loading would throw. The list is the model's only hint at
 * the shape of an operation, as the schema leaves entries open; keep it in step with
 * AgentCanvasOp.
 */
const APPLY_DESCRIPTION = `直接应用一组画布操作。每条操作的标准写法：
{type:"add_node", nodeType, title?, position?{x,y}, anchorNodeIds?, metadata?{content}}
{type:"add_text_nodes", items:[{text,title?}], direction?, gap?}
{type:"update_node", id, patch?{title,position,width,height}, metadata?}（metadata:{groupId} 放入该 id 的分组）
{type:"delete_node", ids:[...]}
{type:"connect_nodes", fromNodeId, toNodeId}
{type:"select_nodes", ids:[...]}（ids 为空数组表示清空选区）
{type:"set_viewport", viewport:{x,y,k}}
无法识别的 type 或写错的字段会逐条以 invalid 返回并被拒绝。优先使用语义工具。`;

/**
 * No coordinate at all means no position, which leaves the placing to the canvas. A single one
 * fills the other with 0: {y: 40} becomes {x: 0, y: 40}.
 */
export const positionOf = ({ x, y }: { x?: number; y?: number }) =>
  x === undefined && y === undefined ? undefined : { x: x ?? 0, y: y ?? 0 };

/** Only the fields that have a value: the page takes an absent one as "no wish". */
export const given = <T extends object>(values: T): { [K in keyof T]?: Exclude<T[K], undefined> } =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined)) as never;
