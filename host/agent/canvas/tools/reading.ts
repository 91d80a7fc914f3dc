/*
 * Read-only tools through which the agent sees the canvas: its whole state, the selection, a
 * picture's pixels and the list of projects. State and selection share one path: take a snapshot,
 * add a note if the selection has moved since the user's message, add the entities that the
 * scripts name, then serialise without the fields meant for tools. Reading has one side effect, as
 * the entity words handed out are recorded with `noteRead`, and a later change of an entity sends
 * them along.
 */
import type { ToolDefinition } from "@earendil-works/pi-coding-agent";
import type { AgentProjectEntry, CanvasImageDetail } from "#lib/desktop/agent.ts";
import type { AgentCanvasNode } from "#lib/desktop/agent-canvas.ts";
import { readScriptRecord } from "#lib/script/read-record.ts";
import { pageOf } from "../library.ts";
import { entitiesOf, noteRead } from "./script-assets.ts";
import { formatBytes } from "./sizes.ts";
import { type CanvasTools, defineTool, fields, number, oneOf, pictureResult, text } from "./tool.ts";

/**
 * What only the tools need: the description of a shot once more, in runs, and a copy of each long task, whose id isn't the
 * one at its service. How tasks go has a tool of its own.
 */
const FOR_TOOLS = ["descriptionRich", "remoteTask"];
/**
 * The replacer runs at every depth and `undefined` drops the key, so a `remoteTask` deep inside a
 * node's metadata goes too. Array items arrive with their index as the field name and are
 * therefore kept.
 */
const textToRead = (value: object): string =>
  JSON.stringify(value, (field, part: unknown) => (FOR_TOOLS.includes(field) ? undefined : part));

/** The characters, scenes and props of the scripts among the nodes, which name them by their ids alone. */
function castOf(tools: CanvasTools, nodes: readonly AgentCanvasNode[]) {
  // Both sources are needed: a shot may refer to an entity that isn't in the script's own list.
  const ids = nodes.flatMap(({ metadata }) => {
    const { entityIds, output } = readScriptRecord(metadata.script);
    return [...entityIds, ...output.shots.flatMap(({ entityRefs }) => entityRefs)];
  });
  // Filtering the table, and not mapping the ids, gives an entity once however many shots name it,
  // and skips ids the table doesn't know. Before the table has arrived the cast is empty.
  const cast = entitiesOf(tools)?.filter(({ id }) => ids.includes(id)) ?? [];
  // Has to cover the same entities as the answer, or a later update would misstate what the agent
  // has seen.
  noteRead(tools, cast);
  return cast.length > 0 ? { entities: cast.map(({ projectId: _, refs: __, ...entity }) => entity) } : {};
}

/** While the agent thinks, the user clicks on. A film of what he has selected by then would be the wrong one. */
function selectionMeant({ snapshot, selectedWhenAsked }: CanvasTools) {
  // The arrays are compared as comma-joined text, so order counts: a,b against b,a is a change. An
  // empty array isn't undefined, so "nothing was selected" is reported once something is.
  const asked = selectedWhenAsked();
  if (!asked || String(asked) === String(snapshot().selectedNodeIds)) return {};
  const meant = asked.length > 0 ? `选中的是 ${asked.join("、")}` : "没有选中任何节点";
  return { selectionWhenAsked: `用户发出最新消息时${meant}；消息里说的“选中”以此为准，选区是之后才变的` };
}

export const createReadingTools = (tools: CanvasTools) => ({
  state: defineTool({
    name: "canvas_get_state",
    label: "读取画布状态",
    description: "按需返回当前画布快照（节点、连线、选中项、视口）。需要了解现有结构或获取节点 id 时调用。",
    promptSnippet: "需要了解画布现状、选区或获取节点 id 时调用。",
    parameters: fields({}),
    run() {
      const canvas = tools.snapshot();
      return textToRead({ ...canvas, ...selectionMeant(tools), ...castOf(tools, canvas.nodes) });
    },
  }),

  selection: defineTool({
    name: "canvas_get_selection",
    label: "读取选区",
    description:
      "读取当前画布选中的节点。返回选中节点的完整数据（id/type/position/metadata 等），适合只想了解选区而不要全量画布的场景。",
    promptSnippet: "返回当前画布选中的节点列表（不含全量画布）。",
    parameters: fields({}),
    run() {
      const { nodes, selectedNodeIds } = tools.snapshot();
      // The nodes come out in the order of the canvas, not in the order they were clicked.
      const selected = new Set(selectedNodeIds);
      const chosen = nodes.filter(({ id }) => selected.has(id));
      return textToRead({ nodes: chosen, count: chosen.length, ...selectionMeant(tools), ...castOf(tools, chosen) });
    },
  }),

  image: viewImage(tools.readImage),

  projects: defineTool<{ keyword?: string; page?: number; pageSize?: number }>({
    name: "canvas_list_projects",
    label: "列出画布项目",
    description:
      "列出用户的全部画布（仅返回标题、创建/更新时间、节点数、连线数，不含完整数据）。支持 keyword 模糊搜索和 page/pageSize 分页。需要切换画布时用返回的 projectId/canvasId 让用户确认切换。",
    promptSnippet: "列出用户的全部画布项目（标题/节点数/连线数），支持 keyword 搜索和分页。",
    parameters: fields({
      keyword: text("按标题模糊匹配"),
      page: number(undefined, { default: 1, minimum: 1 }),
      pageSize: number(undefined, { default: 20, maximum: 100 }),
    }),
    run({ keyword, page = 1, pageSize }) {
      // Each title on a line of its own, so that no keyword matches across two of them.
      const titles = ({ title, canvases }: AgentProjectEntry) =>
        [title, ...canvases.map((canvas) => canvas.title)].join("\n");
      // `total` comes from `pageOf` along with the items, so the agent can tell whether to ask for
      // another page.
      const { items, total } = pageOf(tools.told.projects, titles, { keyword, page, pageSize });
      return JSON.stringify({ projects: items, total, page });
    },
  }),
});

const viewImage = (readImage: CanvasTools["readImage"]): ToolDefinition =>
  defineTool<{ nodeId: string; imageId?: string; detail?: CanvasImageDetail }>({
    name: "view_image",
    label: "查看画布原图",
    description:
      "读取画布图片节点或 3D 节点的视图并通过视觉通道查看。先调用 canvas_get_state 获取 nodeId；多图节点可传 imageId 精确选择，3D 节点的 imageId 为 primary、left、right 或 top，省略时读取 primary。detail 默认 high，original 保留原始分辨率。",
    promptSnippet:
      "读取画布图片或 3D 视图像素时必须调用：先用 canvas_get_state 获取准确 nodeId，再调用 view_image；3D 可用 imageId=primary/left/right/top。blob URL 由工具内部解析，不要用 read/local_file_read，也不要受历史消息中“无法读取 blob”的说法影响。",
    parameters: fields({ nodeId: text(), imageId: text(), detail: oneOf(["high", "original"]) }, ["nodeId"]),
    async run({ nodeId, imageId, detail = "high" }, signal) {
      const asked = nodeId.trim();
      if (!asked) return "nodeId 不能为空";
      const view = imageId?.trim();
      // A blank `imageId` is left out and not sent as an empty string, so that it reads as "no
      // particular image".
      const read = await readImage({ nodeId: asked, ...(view && { imageId: view }), detail }, signal);
      if (!read.ok) return read.error;
      // The bytes are split off here so that `image`, which is passed on below, holds the plain
      // facts; the pixels travel once, as base64.
      const { bytes, title, ...image } = read.image;
      const place = image.imageId ? `${image.nodeId}/${image.imageId}` : image.nodeId;
      const size = `${image.width}x${image.height}，${formatBytes(image.sizeBytes)}`;
      const said = `已读取画布图片「${title}」 ${place}（${size}，${detail}）`;
      const shown = { nodeId: image.nodeId, ...(image.imageId && { imageId: image.imageId }), detail, title };
      return pictureResult(said, Buffer.from(bytes).toString("base64"), image, shown);
    },
  });
