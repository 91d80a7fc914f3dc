/*
 * Builds the tools that start generation, report on its tasks and list the models. A request for a
 * new node is checked against a snapshot, then sent as one batch that adds the node, connects its
 * references and starts the run. The id of the new node is made here so that the later operations
 * in the batch can refer to it. Rerunning an existing node sends a single operation and reads from
 * the receipt where the result will go. Status and model queries emit nothing and answer with
 * JSON.
 */
import type { AgentCanvasOp } from "#lib/desktop/agent-canvas.ts";
import { FILM_SETTINGS, SPEECH_SETTINGS } from "#lib/generation-settings.ts";
import { randomId } from "#lib/ids.ts";
import { imageGenMetadataPatch } from "#lib/script/generation-templates.ts";
import type { ModelCapability } from "../../../../web/src/types/ai-config.ts";
import type { GenerationMode } from "../../../../web/src/types/canvas.ts";
import { CONFIG_IS_MANUAL, given, positionOf, VIEWS_ARE_CHOSEN } from "./editing.ts";
import {
  chooseModel3dViews,
  type Model3dSelection,
  providerOptions,
  reference3dSelections,
} from "./generation-parameters.ts";
import { checkModel, chooseImageModel } from "./models.ts";
import { type CanvasTools, defineTool, fields, flag, listOf, number, oneOf, outcomeText, text } from "./tool.ts";
import { GENERATION_POLLING_RULES, GENERATION_WAIT_HINT } from "./wait-hint.ts";

/**
 * Serves as the choices for mode and capability in the schemas; satisfies keeps the literal types
 * while checking that each entry is a GenerationMode.
 */
const MODES = ["text", "image", "video", "audio"] as const satisfies readonly GenerationMode[];

/**
 * Extends a record of unknown values so that the plain settings can be read by name without being
 * declared one by one.
 */
interface NodeArguments extends Record<string, unknown> {
  mode?: GenerationMode;
  prompt: string;
  title?: string;
  referenceNodeIds?: string[];
  reference3dSelections?: Model3dSelection[];
  model?: string;
  background?: string;
  count?: number;
}
/** Written as they come; which of them count is the canvas's affair. */
const PLAIN_SETTINGS = ["providerOptions", "quality", ...Object.keys({ ...FILM_SETTINGS, ...SPEECH_SETTINGS })];

/**
 * The edges run from reference to new node, in the order of the references. No references give no
 * operations, so callers can spread the result unconditionally.
 */
const connectTo = (toNodeId: string, references: readonly string[]): AgentCanvasOp[] =>
  references.map((fromNodeId) => ({ type: "connect_nodes", fromNodeId, toNodeId }));

export function createGenerationTools(tools: CanvasTools) {
  const { snapshot, emit, told, generations } = tools;

  return {
    node: defineTool<NodeArguments>({
      name: "canvas_generate_node",
      label: "生成节点",
      description: NODE_DESCRIPTION,
      promptSnippet:
        "用户明确要求生成时，创建 text/image/video/audio 生成节点并立即触发；image 支持 model/size/quality/background/count，video 支持 size/seconds/vquality 等，audio 支持 voice 参数。",
      parameters: fields(
        {
          mode: oneOf(MODES),
          prompt: text("生成指令"),
          title: text(),
          referenceNodeIds: listOf(text()),
          reference3dSelections,
          model: text("models_list 返回的 id"),
          background: text(),
          count: number(),
          ...Object.fromEntries(PLAIN_SETTINGS.map((name) => [name, text()])),
          providerOptions,
        },
        ["prompt"],
      ),
      changes: true,
      async run(args) {
        const { mode = "image", prompt, title, background, count } = args;
        const canvas = snapshot();
        // Removes repeated ids, so a reference listed twice gives one edge and counts once for the
        // choice of model. An absent list becomes an empty one.
        const references = [...new Set(args.referenceNodeIds)];
        // References, 3D views and model are checked in this order before the emit. A bad argument
        // therefore leaves no half-made node behind.
        const missing = references.filter((id) => !canvas.nodes.some((node) => node.id === id));
        if (missing.length > 0) return `参考节点不存在：${missing.join("、")}`;
        // Called even without 3D references: the result is then an empty map, while a stray
        // selection is still reported as an error.
        const chosen = chooseModel3dViews(canvas, references, args.reference3dSelections);
        if ("error" in chosen) return chosen.error;
        // Image models are chosen with the number of distinct references in mind; the other modes
        // check the requested model against the mode. Both paths return either an error or an
        // object with the id that is written below.
        const model =
          mode === "image"
            ? chooseImageModel(tools, args.model, references.length)
            : checkModel(tools, args.model, mode);
        if ("error" in model) return model.error;

        // The mode is put in front of the random part, so an image node is called image-… and its
        // kind can be read from the id.
        const nodeId = `${mode}-${randomId()}`;
        // Settings that the call left out are undefined here, and given drops them, so they do not
        // appear in the metadata at all. An empty string is a value and stays. A new name in
        // PLAIN_SETTINGS reaches both the schema and this object.
        const metadata = given({
          generationMode: mode,
          prompt,
          reference3dViews: Object.keys(chosen.views).length > 0 ? chosen.views : undefined,
          model: model.id,
          ...imageGenMetadataPatch({ background, count }),
          ...Object.fromEntries(PLAIN_SETTINGS.map((name) => [name, args[name]])),
        });
        // The order matters: the edges and the run name the node that the first operation adds,
        // and the run comes last so that its references are connected by then. Two references give
        // four operations: one add, two connections and one run.
        const receipts = await emit([
          {
            type: "add_node",
            id: nodeId,
            nodeType: mode,
            metadata,
            ...(title && { title }),
            ...(references.length > 0 && { anchorNodeIds: references }),
          },
          ...connectTo(nodeId, references),
          { type: "run_generation", nodeId, mode, prompt },
        ]);
        const from = references.length > 0 ? `（参考节点：${references.join(", ")}）` : "";
        const said = `已创建 ${mode} 生成节点 ${nodeId} 并开始生成${from}。${GENERATION_WAIT_HINT}`;
        return outcomeText(receipts, said, "run_generation");
      },
    }),

    text: defineTool<{
      prompt?: string;
      title?: string;
      x?: number;
      y?: number;
      referenceNodeIds?: string[];
      model?: string;
      reasoningEffort?: string;
      textCount?: number;
    }>({
      name: "canvas_generate_text",
      label: "生成文本",
      description:
        "创建文本节点。prompt 可选：传入时创建文本生成节点并立即触发（仅在用户明确许可生成时才传 prompt），prompt 为生成内容（标题、文案、脚本等），textCount=1 生成单条、>1 生成多文本备选；省略时仅创建空文本节点、不触发生成，适合只想在画布放置文本呈现内容的场景（内容稍后用 canvas_update_node_text 写入）。",
      promptSnippet:
        "创建文本节点：用户明确许可时带 prompt 触发生成（textCount>1 多备选）；省略 prompt 仅放置空文本节点。",
      parameters: fields({
        prompt: text(),
        title: text(),
        x: number(),
        y: number(),
        referenceNodeIds: listOf(text()),
        model: text(),
        reasoningEffort: text(),
        textCount: number(undefined, { minimum: 1, maximum: 10, default: 1 }),
      }),
      changes: true,
      // The rest object args holds prompt, x and y, so the raw prompt stays apart from the trimmed
      // one below.
      async run({ title, referenceNodeIds: references = [], model, reasoningEffort, textCount = 1, ...args }) {
        const nodeId = `text-${randomId()}`;
        const prompt = args.prompt?.trim();
        // Undefined only if both coordinates are missing. That decides below whether the
        // references may serve as anchors.
        const position = positionOf(args);
        // Shared by both branches, so an empty node and a generating one get title and position in
        // the same way.
        const node = {
          type: "add_node",
          id: nodeId,
          nodeType: "text",
          ...given({ title: title || undefined, position }),
        };
        // A prompt of blanks is trimmed to nothing and counts as absent. This branch emits the
        // node alone, with no edges, generation settings or run.
        if (!prompt) {
          const receipts = await emit([node as AgentCanvasOp]);
          return outcomeText(
            receipts,
            `已创建空文本节点 ${nodeId}（未触发生成）；需要内容时用 canvas_update_node_text 写入。`,
          );
        }
        // Empty strings for model and effort become undefined and are dropped by given below.
        // textCount has a default of 1, so it is written even if the call did not name it.
        const settings = { model: model || undefined, reasoningEffort: reasoningEffort || undefined, textCount };
        // Explicit coordinates win over anchoring: anchorNodeIds is added only when there are
        // references and no position. The edges are drawn in either case. With x 10, y 20 and one
        // reference, the node carries a position, no anchors, and gets one edge.
        const receipts = await emit([
          {
            ...node,
            ...(!position && references.length > 0 && { anchorNodeIds: references }),
            metadata: { prompt, generationMode: "text", ...given(settings) },
          } as AgentCanvasOp,
          ...connectTo(nodeId, references),
          { type: "run_generation", nodeId, mode: "text", prompt },
        ]);
        return outcomeText(
          receipts,
          `已创建文本生成节点 ${nodeId} 并触发；通过 generation_get_status 查询该节点，避免无等待地连续查询。`,
          "run_generation",
        );
      },
    }),

    run: defineTool<{ nodeId: string; mode?: GenerationMode; prompt?: string; force?: boolean }>({
      name: "canvas_run_generation",
      label: "触发节点生成",
      description: RUN_DESCRIPTION,
      promptSnippet:
        "触发指定节点重跑生成；已有内容的节点保留原内容，结果写入回执给出的新节点。进行中任务会被拒绝，force=true 显式打断重跑。",
      parameters: fields(
        {
          nodeId: text(),
          mode: oneOf(MODES),
          prompt: text(),
          force: flag(
            "true = 打断该节点进行中的生成任务并重跑（产生新的付费提交）；默认 false；submission_unknown 状态即使 force=true 也会被拒绝",
          ),
        },
        ["nodeId"],
      ),
      changes: true,
      async run({ nodeId, mode, prompt, force }) {
        const node = snapshot().nodes.find(({ id }) => id === nodeId);
        if (!node) return `节点不存在：${nodeId}`;
        // Existing nodes can be of a type that this tool must not start. Both refusals come before
        // the emit and reuse the texts of the editing tools.
        if (node.type === "config") return CONFIG_IS_MANUAL;
        if (node.type === "3d") return VIEWS_ARE_CHOSEN;
        // An absent mode, an empty prompt and force=false are left out of the operation, so it
        // carries just what the call wants to override.
        const wishes = given({ mode, prompt: prompt || undefined, force: force || undefined });
        const receipts = await emit([{ type: "run_generation", nodeId, ...wishes }]);
        const [receipt] = receipts;
        // One operation was sent, so the first receipt speaks for the call. A skipped one ends
        // here with its own reason, which keeps the texts about a started run out of the reply.
        if (receipt?.status === "skipped") return receipt.reason || "操作未生效";
        // The result may land in another node. If the receipt names no node, the requested id
        // stands in, and place below is empty. For a run of a that reports b, the reply tells the
        // model to wait for and query b.
        const [resultId = nodeId] = receipt?.nodeIds ?? [];
        // The task is mentioned only if the receipt has an id for it.
        const task = receipt?.taskId ? `（任务 ${receipt.taskId}，状态 ${receipt.taskStatus}）` : "";
        const place =
          resultId === nodeId ? "" : `该节点已有内容，结果写入新节点 ${resultId}：等待、查询和查看都用这个 id。`;
        return outcomeText(receipts, `已触发节点 ${nodeId} 的生成${task}。${place}${GENERATION_WAIT_HINT}`);
      },
    }),

    status: defineTool<{ nodeIds?: string[]; limit?: number }>({
      name: "generation_get_status",
      label: "查询生成任务状态",
      description: STATUS_DESCRIPTION,
      promptSnippet:
        "按 nodeIds 批量即时查询当前画布生成状态；持续等待用 wait 的 nodeIds 模式。terminal=true 停止查询，submission_unknown 禁止重跑。",
      parameters: fields({
        nodeIds: listOf(text()),
        limit: number(undefined, { default: 20, maximum: 100 }),
      }),
      // A missing limit or 0 becomes 20, and a negative one is raised to 1: -5 gives 1, 50 stays
      // 50. The upper bound of 100 stands in the schema alone. The nodeIds are handed on as they
      // came, undefined included.
      run: ({ nodeIds, limit }) => JSON.stringify({ tasks: generations(nodeIds, Math.max(1, limit || 20)) }),
    }),

    models: defineTool<{ capability?: ModelCapability; keyword?: string }>({
      name: "models_list",
      label: "列出可用模型",
      description: MODELS_DESCRIPTION,
      promptSnippet: "需要指定 model 时先调用；model 参数逐字传递返回的 id。",
      parameters: fields({ capability: oneOf(MODES), keyword: text() }),
      run({ capability, keyword = "" }) {
        // An absent list is answered differently from an empty one: no list means that the
        // environment does not offer it, while an empty list gives a total of 0.
        if (!told.models) return "当前运行环境不支持模型列表";
        const wanted = keyword.trim().toLowerCase();
        // The keyword is sought in name and channel name joined by a space, ignoring case; the id
        // is not searched. An empty keyword is contained in every string, so it filters nothing.
        // Both conditions have to hold.
        const models = told.models.filter(
          (model) =>
            (!capability || model.capability === capability) &&
            `${model.name} ${model.channelName}`.toLowerCase().includes(wanted),
        );
        // The total counts the models after filtering, not the whole list.
        return JSON.stringify({ models, total: models.length });
      },
    }),
  };
}

/**
 * Ends with the same waiting hint that the reply to a started run carries, so the advice is worded
 * in one place. The setting names in this text have to match the schema keys, since the model
 * fills them in from here.
 */
const NODE_DESCRIPTION = `创建一个自生成节点并立即开始生成（text / image / video / audio），产物写入该节点自身；只在用户明确要求生成该内容时调用。脚本节点的分镜关键帧必须用 canvas_script_generate_storyboards，不要用本工具。prompt 为生成指令。image 模式支持 model、size（如 "1:1"、"16:9" 或 "1024x1024"）、quality、background 和 count（1-15，不传为用户设定的张数，常不止一张）；video 模式支持 size（画幅，用竖图生成时传 "9:16"）、seconds（时长秒数）、vquality（如 "768p横"）、generateAudio 和 watermark；audio 模式支持 audioVoice、audioFormat、audioSpeed 和 audioInstructions，语音会逐字念出 prompt，再念参考文本节点：只念节点时 prompt 传空文本，语气写进 audioInstructions；未传的参数取当前配置。referenceNodeIds 可选，为参考节点 id 列表，会建立参考连线；有多张图片的节点只提供它当前显示的那张，要用另一张，先用 canvas_update_node 把 metadata.primaryImageId 设为那张的 id。引用 3D 节点时传 reference3dSelections，例如 [{"nodeId":"3d-node-id","view":"all"}]；view 是单个枚举文本，"all" 已表示 primary/left/right/top，禁止传数组，也不要使用 item 键。用户没有指定模型时省略 model，由工具按参考输入选择兼容的默认模型。参考节点 id 先从 canvas_get_state 获取。${GENERATION_WAIT_HINT}`;

/**
 * Promises that the reply names the new node when the old content is kept; the run tool does this
 * with the place text, and the two must change together.
 */
const RUN_DESCRIPTION = `重跑指定的生成结果节点。节点还没有内容时结果写入该节点；已有内容时原内容保留，结果写入一个新节点，返回文本会给出它的 id。已有图片会作为参考图一起发送，适合修改它；用户不喜欢、想换一张时，用 canvas_generate_node 重新生成。mode 可覆盖节点的 generationMode，prompt 可覆盖节点的提示词；图片张数取节点的 count，没有则为用户设定的张数。节点存在进行中任务（submitting、pending、waiting_network、waiting_configuration）时回执会拒绝；确要放弃当前任务重跑，传 force=true，会打断旧任务并产生新的付费提交。submission_unknown 无论是否 force 都会被拒绝。上一个任务为 failed 或 timed_out 并带有 nodeButton 时同样拒绝，force 也不放行：timed_out 只表示本地停止跟踪，远端可能仍在执行或结果待交付；此时不要重跑、不要删除节点、也不要新建节点重跑同一内容，请引导用户在节点上点击「重新获取结果」恢复任务。Config 节点仅供用户手动操作，不要触发。脚本分镜用 canvas_script_generate_storyboards。${GENERATION_WAIT_HINT}`;

/**
 * The tool passes the records from generations on as plain JSON, so this text is where the model
 * learns what their fields and states mean. A state renamed there has to be renamed here too.
 */
const STATUS_DESCRIPTION = `查询当前画布生成任务的本地缓存状态（仅限当前画布）：传 nodeIds 时按节点过滤，不传时返回最近 limit 条；同一节点有多条记录时只返回最新一条。查询不会加快生成。状态含义：submitting 提交中；pending 已提交、等待远端（phase 为 queued 或 running，附 progress）；waiting_network 等待网络恢复；waiting_configuration 等待配置；succeeded 成功；failed 失败（error 为原因；带有 nodeButton 时重跑会被拒绝）；timed_out 本地等待超时（超过 deadlineAt 停止跟踪，远端可能仍在执行或结果待交付；重跑和删除节点都会被拒绝，请引导用户在节点上「重新获取结果」）；interrupted 已中断；submission_unknown 提交结果未知（系统凭幂等键自动重试到 deadlineAt；禁止重跑，只能继续查询）。source="node_status" 的条目没有远端任务，只有 running、succeeded 和 failed。terminal=true 为终态，停止查询。submittedAt 和 deadlineAt 为 ISO 时间，可据此计算已等待时长。没有记录的 id 明确返回 not_found。失败条目的 error 为失败原因（如 upstream_failed 上游生成失败、delivery_failed 交付失败）；交付和下载失败（downloading 阶段超时、delivery_blocked）在任务上用「重试结果」恢复，不要换模型重跑。持续等待用 wait 的 nodeIds 模式，本工具只做即时查询。${GENERATION_POLLING_RULES}`;

/**
 * The entries are returned whole, so the fields explained here are those of told.models. The id
 * goes back into the model argument of the generation tools, character for character.
 */
const MODELS_DESCRIPTION = `列出当前凭据模式下真正可以运行的生成模型（text/image/video/audio）：自带密钥时 id 为 "channelId::modelName"，套餐模式为套餐目录 id。生成工具的 model 参数必须逐字传递这里返回的 id，不要自行拼写。图片模型的 inputMode：text 文生图，image 必须有参考图，text-and-image 参考图可选，unknown 未知；requiresReference=true 时必须传 referenceNodeIds。isDefault=true 为该能力当前的默认模型。AutoDL 工作流的 vquality 必须是该工作流的合法取值之一（如 "768p横"）。`;
