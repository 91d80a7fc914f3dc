/*
 * Puts a script node on the canvas, or takes up an existing one, and answers with a written brief
 * by which the agent creates assets and shots itself. A call checks the models, cleans the
 * settings, and then goes one of two ways: a given node id leads to a single instruction update,
 * no id to a new node with its connections. Nothing is sent until the checks have passed. The
 * receipts from the canvas decide whether the agent gets the brief or the reasons for a failure.
 */
import type { ToolDefinition } from "@earendil-works/pi-coding-agent";
import type { AgentScriptEntity } from "#lib/desktop/agent.ts";
import type { AgentCanvasOp } from "#lib/desktop/agent-canvas.ts";
import { FILM_SETTINGS } from "#lib/generation-settings.ts";
import { randomId } from "#lib/ids.ts";
import { imageGenMetadataPatch, videoGenMetadataPatch } from "#lib/script/generation-templates.ts";
import { createDefaultScript } from "#lib/script/record.ts";
import type { ScriptImageGen, ScriptTemplate, ScriptVideoGen } from "../../../../web/src/types/script.ts";
import { given } from "./editing.ts";
import { checkModel } from "./models.ts";
import { entitiesOf } from "./script-assets.ts";
import { findScript } from "./script-node.ts";
import { type CanvasTools, defineTool, fields, flag, listOf, number, outcomeText, text } from "./tool.ts";

/**
 * Only instruction is required by the schema. Everything else may be missing, so run has to tell
 * "not said" from "said to be empty".
 */
interface ScriptArguments {
  nodeId?: string;
  instruction: string;
  shotCount?: number;
  globalStyle?: string;
  storyboardFirst?: boolean;
  imageGen?: ScriptImageGen;
  videoGen?: ScriptVideoGen;
  referenceNodeIds?: string[];
}

export const createScriptTool = (tools: CanvasTools): ToolDefinition =>
  defineTool<ScriptArguments>({
    name: "canvas_generate_script",
    label: "生成分镜脚本",
    description: DESCRIPTION,
    promptSnippet:
      "创建/复用脚本节点并返回创作任务书：先 canvas_script_asset 建资产，再 canvas_script_replace_shots 写全部分镜（工具本身不生成分镜）。",
    parameters: fields(
      {
        nodeId: text("已存在的脚本节点 id；缺省新建"),
        instruction: text("脚本指令"),
        shotCount: number("镜头数量参考值"),
        globalStyle: text("全局风格"),
        storyboardFirst: flag("true = 分镜图先行模式：每镜需同时给出 storyboardPrompt（静态关键帧）与 finalPrompt"),
        imageGen: fields({ model: text(), size: text(), quality: text(), background: text(), count: number() }),
        videoGen: fields(Object.fromEntries(["model", ...Object.keys(FILM_SETTINGS)].map((name) => [name, text()]))),
        referenceNodeIds: listOf(text("仅作画布连线组织，不参与分镜生成")),
      },
      ["instruction"],
    ),
    changes: true,
    async run({ instruction, globalStyle, storyboardFirst, ...args }) {
      // Both models are checked before anything else, so a wrong one ends the call with its error
      // while the canvas is still untouched.
      const imageModel = checkModel(tools, args.imageGen?.model, "image");
      if ("error" in imageModel) return imageModel.error;
      const videoModel = checkModel(tools, args.videoGen?.model, "video");
      if ("error" in videoModel) return videoModel.error;

      // Ids are trimmed before blanks and repeats are dropped, so "a", " a " and "" give one
      // reference and later one connection.
      const references = [...new Set(args.referenceNodeIds?.map((id) => id.trim()).filter(Boolean))];
      // A count below 1 counts as not given, and fractions are cut: 2.7 becomes 2, while 0 and 0.5
      // become undefined and leave the number of shots to the agent.
      const shotCount = args.shotCount && args.shotCount >= 1 ? Math.floor(args.shotCount) : undefined;
      const imageGen = replacement(args.imageGen, imageGenMetadataPatch);
      const videoGen = replacement(args.videoGen, videoGenMetadataPatch);
      const template: ScriptTemplate = given({ storyboardFirst: storyboardFirst || undefined, imageGen, videoGen });
      // Lines of the brief about settings. A part that is empty or false drops out when the brief
      // is joined.
      const settings = [
        summaryOf(imageGen, "分镜图生图参数已设置（生成分镜图时生效）"),
        summaryOf(videoGen, "镜头视频参数已设置（完成脚本编辑展开视频节点时生效，生成弹窗可逐镜覆盖）"),
        storyboardFirst && STORYBOARD_FIRST,
      ];
      // Both ways through run share this text and differ in the head, the node id, the shot count
      // and the sentence on references. That sentence is told only when there are references.
      const brief = (head: string, nodeId: string, count: number | undefined, connected: string) =>
        [
          `${head}创作任务书——两步工作流（必做，按顺序）：`,
          STEP_ONE,
          castLine(entitiesOf(tools)),
          stepTwo(nodeId, count === undefined ? "由你按叙事节奏决定" : String(count)),
          ...settings,
          references.length > 0 && connected,
        ]
          .filter(Boolean)
          .join("\n");

      // An id of spaces alone trims to nothing and leads to a new node, just like a missing one.
      const reused = args.nodeId?.trim();
      if (reused) {
        const script = findScript(tools, reused);
        if (script === "no node") return `脚本节点 ${reused} 不存在，无法复用`;
        if (script === "no script") return `节点 ${reused} 不是脚本节点，无法复用`;
        // An empty template is passed on as undefined, so that a call without settings doesn't
        // hand over an empty record in place of the stored ones.
        const wishes = given({ globalStyle, template: Object.keys(template).length > 0 ? template : undefined });
        const op = { type: "script_set_instruction", nodeId: reused, instruction, ...wishes } as AgentCanvasOp;
        const head = `已复用脚本节点 ${reused}（更新 instruction/globalStyle，保留既有资产与镜头；该节点已有内容，后续 canvas_script_replace_shots 会整体替换全部镜头——为保留已生成的分镜图/视频，先 canvas_get_state 读取旧镜头，迭代时逐镜传 replacesShotId=旧 shotId）。`;
        // No connect operation is sent on this way, and the text says so, or the agent would take
        // the references for connected.
        const connected = `参考节点仅作画布连线组织，不参与分镜生成：${references.join(", ")}（复用已有节点时不重复连线）。`;
        return outcomeText(
          await tools.emit([op]),
          brief(head, reused, shotCount ?? script.template?.shotCount, connected),
        );
      }

      const nodeId = `script-${randomId()}`;
      // Unlike an update of a reused node, a new node stores the shot count in its template. There
      // a count from the call goes into the brief only, ahead of the stored one.
      const planned: ScriptTemplate = { ...(shotCount && { shotCount }), ...template };
      // The defaults come first so that the fields below override them. The status "generating"
      // with no shots is the state in which canvas_script_replace_shots refuses an empty list.
      const script = {
        ...createDefaultScript(),
        instruction,
        globalStyle: globalStyle ?? "",
        ...(Object.keys(planned).length > 0 && { template: planned }),
        output: { status: "generating", shots: [] },
      };
      // The node is added before the connections, since each of them names it as its target.
      const receipts = await tools.emit([
        { type: "add_node", id: nodeId, nodeType: "script", title: "脚本", metadata: { script } },
        ...references.map((fromNodeId) => ({ type: "connect_nodes", fromNodeId, toNodeId: nodeId }) as const),
      ]);
      const head = `已创建脚本节点 ${nodeId}（生成中，分镜由你创作）。`;
      const connected = `参考节点已连线（仅作画布连线组织，不参与分镜生成）：${references.join(", ")}。`;
      // With add_node as the vital operation, a failed connection still yields the brief with the
      // new id. Without it the agent would read only of skipped operations and might create a
      // second node.
      return outcomeText(receipts, brief(head, nodeId, shotCount, connected), "add_node");
    },
  });

/** What takes the place of stored settings: an empty record clears them, one without anything usable leaves them. */
function replacement<T extends object>(settings: T | undefined, clean: (settings: T) => T): T | undefined {
  // Settings that weren't passed stay undefined, which leaves the stored ones alone.
  if (!settings) return undefined;
  const usable = clean(settings);
  // The second condition looks at the settings as passed, not as cleaned: {} is returned and
  // clears, while a record whose entries were all cleaned away gives undefined.
  return Object.keys(usable).length > 0 || Object.keys(settings).length === 0 ? usable : undefined;
}

function summaryOf(settings: object | undefined, head: string): string {
  // Values lose everything up to their first "::", so "x::y" is told as "y". The full value is
  // still what gets stored.
  const items = Object.entries(settings ?? {}).map(([name, value]) => `${name}=${String(value).replace(/^.*?::/, "")}`);
  return items.length > 0 ? `${head}：${items.join(", ")}。` : "";
}

/** Whom it doesn't know of a model invents once more. What is said about them it reads when it takes them. */
function castLine(cast: readonly AgentScriptEntity[] = []): string {
  // Groups stand in the order in which their first member appears in the cast, and members keep
  // their order within a group.
  const groups = [...Map.groupBy(cast, ({ group }) => group)];
  const names = groups.map(([group, members]) => `${group}：${members.map(({ name }) => name).join("、")}`);
  // Without saved assets the text is empty, so the brief doesn't speak of an exception that has no
  // names.
  return cast.length > 0 ? [SAVED_CAST, ...names].join("\n") : "";
}

const SAVED_CAST =
  "例外：项目里已保存的资产不要重写。用到它们时，canvas_script_asset 只传 scriptNodeId、group 和 name；返回文本会给出已保存的内容，还空着的字段再补写。已保存的资产：";

const STORYBOARD_FIRST =
  "本节点为分镜图先行模式：每镜需同时给出 storyboardPrompt（静态关键帧，进行中瞬间，无运镜/声音）与 finalPrompt（运动优先，不复述画面），并建议 duration 默认 5s";

const STEP_ONE =
  "第一步：根据 instruction 判断需要哪些角色、场景和道具，逐个调用 canvas_script_asset 创建，每个资产一次。每个资产都要填全字段：role（定位：角色写主角或配角，场景写主要或过渡，道具写关键或装饰）、appearance（定义：角色写外貌与性格，场景写环境与空间，道具写形态与材质）、consistency（需要保持一致的要点）和 imagePrompt（生图主描述：主体 + 风格 + 构图）。生成参考图时系统会自动把 name/role/appearance/consistency 拼进节点提示词，不必把 appearance 抄进 imagePrompt。只给名字不填字段，会让参考图和一致性失效。资产默认不生成参考图，只有用户明确许可后才传 generate=true。";

/**
 * The node id is written into the step itself, because the next tool needs exactly this id, and
 * for a new node the agent couldn't know it beforehand.
 */
const stepTwo = (nodeId: string, count: string) =>
  `第二步：调用一次 canvas_script_replace_shots，nodeId=${nodeId}，写入全部镜头，镜头数量：${count}。镜头的 entityRefs 填已创建资产的实体名来建立引用（画布节点 id 不能作为引用；画布图片先用 canvas_script_asset 的 refNodeIds 绑为实体参考图）。每镜必填：description（多句电影化描述）、shotSize、angle、movement、duration（秒）、mood、sfx、dialogue。finalPrompt 不在这里写：镜头写入后，从 canvas_get_state 读取 shotId，再用 canvas_script_compile_prompts 一次写入全部镜头的 finalPrompt；保留下来的，在原文上修改。`;

const DESCRIPTION =
  "创建（或复用）脚本节点并返回创作任务书，工具本身不再生成镜头。镜头由你创作：先按任务书用 canvas_script_asset 逐个创建资产，再用 canvas_script_replace_shots 一次写入全部镜头。instruction 为脚本指令；shotCount 可选，为镜头数量参考值；globalStyle 为全局风格；storyboardFirst=true 开启分镜图先行模式，每镜需同时给出 storyboardPrompt 与 finalPrompt。referenceNodeIds 仅用于组织画布连线，不参与分镜生成。imageGen 为分镜图生图设置，videoGen 为镜头视频设置，各自整体替换，传空对象则清除；两者的 model 都来自 models_list。";
