/*
 * Two canvas tools turn the shots of a script into frames: one stores prompts the agent has
 * compiled, the other starts the storyboard images. Both look the script up with `findScript`,
 * check the request against its shots, and change the canvas through `tools.emit` alone, whose
 * receipts `outcomeText` turns into the answer. The second needs the entity table, because the
 * pictures it relies on are the ready reference slots of the entities that a shot names. Its
 * checks run before anything is emitted, so a refused call leaves the canvas as it was.
 */
import type { AgentScriptEntity } from "#lib/desktop/agent.ts";
import type { AgentCanvasOp } from "#lib/desktop/agent-canvas.ts";
import { imageGenMetadataPatch } from "#lib/script/generation-templates.ts";
import { findStoryboardNode, storyboardImageStateOf } from "#lib/script/shot-nodes.ts";
import type { ScriptImageGen, ScriptShot } from "../../../../web/src/types/script.ts";
import { chooseModel3dViews, type Model3dSelection, reference3dSelections } from "./generation-parameters.ts";
import { type ChosenModel, chooseImageModel } from "./models.ts";
import { entitiesOf } from "./script-assets.ts";
import { findScript } from "./script-node.ts";
import { SENT_AS_IS } from "./shots.ts";
import { type CanvasTools, defineTool, fields, listOf, number, outcomeText, text } from "./tool.ts";
import { GENERATION_WAIT_HINT } from "./wait-hint.ts";

/**
 * Goes into the schema as the longest list of prompts for one call; a longer script takes several
 * calls.
 */
const MOST_PROMPTS = 50;

interface StoryboardArguments extends ScriptImageGen {
  scriptNodeId: string;
  shotIds?: string[];
  reference3dSelections?: Model3dSelection[];
}

export const createKeyFrameTools = (tools: CanvasTools) => ({
  compile: defineTool<{
    nodeId: string;
    prompts: { shotId: string; finalPrompt: string; storyboardPrompt?: string }[];
  }>({
    name: "canvas_script_compile_prompts",
    label: "回写合成提示词",
    description: `把你编译好的最终提示词批量回写脚本节点（一键合成的存储通道）。先按 lumavane-director skill 中提示词编译器的交付规则，依据镜头字段、实体和全局风格，为每镜编译面向模型的 finalPrompt（运镜全文只说一次，声音用官方符号，末段写约束，资产名写在句中）和 storyboardPrompt（静态关键帧：进行中的瞬间，无运镜和声音；${SENT_AS_IS}），再用本工具一次写入全部镜头。本工具只改 finalPrompt 和可选的 storyboardPrompt，并把 composed 重置为草稿（由用户逐镜确认），不触碰其他镜头字段。`,
    promptSnippet: "把每镜编译好的 finalPrompt（含可选 storyboardPrompt）批量回写脚本节点（composed 重置为草稿）。",
    parameters: fields(
      {
        nodeId: text(),
        prompts: listOf(
          fields({ shotId: text(), finalPrompt: text(), storyboardPrompt: text() }, ["shotId", "finalPrompt"]),
          { minItems: 1, maxItems: MOST_PROMPTS },
        ),
      },
      ["nodeId", "prompts"],
    ),
    changes: true,
    // Shots are handled one by one: a bad entry lands in `skipped` and the good ones are still
    // written. With three prompts of which one names an unknown shot, two operations go out and
    // the answer names the third.
    async run({ nodeId, prompts }) {
      const script = findScript(tools, nodeId);
      if (script === "no node") return `脚本节点 ${nodeId} 不存在`;
      if (script === "no script") return `节点 ${nodeId} 不是脚本节点，无法回写提示词`;
      const skipped: string[] = [];
      const ops = prompts.flatMap((prompt): AgentCanvasOp[] => {
        const { shotId } = prompt;
        const shot = script.output.shots.find((one) => one.shotId === shotId);
        const finalPrompt = prompt.finalPrompt.trim();
        // A blank storyboard prompt counts as not given, so the stored one stays. This tool can
        // replace a storyboard prompt but not erase it.
        const storyboardPrompt = prompt.storyboardPrompt?.trim() || shot?.storyboardPrompt;
        if (!shot || !finalPrompt) {
          skipped.push(shot ? `${shotId}（finalPrompt 为空）` : shotId);
          return [];
        }
        // The stored shot is spread first so that its other fields survive the upsert. `composed`
        // comes last and is false even for a shot that was already confirmed, since the
        // confirmation was for the old words.
        const written = { ...shot, finalPrompt, ...(storyboardPrompt && { storyboardPrompt }), composed: false };
        return [{ type: "script_upsert_shot", nodeId, shot: written }];
      });
      const said =
        skipped.length > 0
          ? `已回写 ${ops.length} 条；跳过（未找到镜头或 finalPrompt 为空）：${skipped.join("、")}`
          : `已回写 ${ops.length} 条 finalPrompt（composed 已重置为草稿，请在「合成提示词」步逐镜确认）`;
      return outcomeText(await tools.emit(ops), said);
    },
  }),

  generate: defineTool<StoryboardArguments>({
    name: "canvas_script_generate_storyboards",
    label: "生成分镜关键帧",
    description: `为脚本节点生成分镜关键帧。系统根据每镜的 entityRefs 自动解析就绪的角色、场景和道具参考图以及 3D 或插件图片参考，创建带 shotStoryboardRef 的图片节点并写回 storyboardNodes；不要自行传参考节点，也不要用通用生成工具代替。引用 3D 节点时传 reference3dSelections，例如 [{"nodeId":"3d-node-id","view":"all"}]；view 是单个枚举文本，"all" 已表示 primary/left/right/top，禁止传数组或 item 键。不传 shotIds 时只生成关键帧既未就绪也不在生成中的镜头，传 shotIds 则生成指定镜头。model 必须来自 models_list 且接受参考图。${GENERATION_WAIT_HINT}`,
    promptSnippet: "为脚本镜头生成分镜关键帧；引用资产由系统从 entityRefs 自动解析并写回脚本映射。",
    parameters: fields(
      {
        scriptNodeId: text(),
        shotIds: listOf(text()),
        reference3dSelections,
        model: text(),
        size: text(),
        quality: text(),
        background: text(),
        count: number(),
      },
      ["scriptNodeId"],
    ),
    changes: true,
    async run({ scriptNodeId, shotIds = [], reference3dSelections, model: named, ...settings }) {
      const canvas = tools.snapshot();
      const script = findScript(tools, scriptNodeId);
      if (typeof script === "string") return `脚本节点 ${scriptNodeId} 不存在`;
      const { template, output } = script;
      if (!template?.storyboardFirst) return `脚本节点 ${scriptNodeId} 未开启分镜图先行模式`;

      // Blank ids fall away before the list is judged, so a list of nothing but blanks means the
      // same as no list: the shots that are due.
      const asked = [...new Set(shotIds.map((id) => id.trim()).filter(Boolean))];
      const unknown = asked.filter((id) => !output.shots.some(({ shotId }) => shotId === id));
      if (unknown.length > 0) return `镜头不存在：${unknown.join("、")}`;
      const nodeOf = (id: string | undefined) => canvas.nodes.find((node) => node.id === id);
      // A shot is due unless its picture is ready or on its way, which takes in shots without a
      // picture as well as those whose last attempt failed.
      const isDue = ({ shotId }: ScriptShot) => {
        const state = storyboardImageStateOf(findStoryboardNode(output, shotId, nodeOf));
        return state !== "ready" && state !== "generating";
      };
      // Shots asked for by id skip the `isDue` test, so a finished frame can be made again. The
      // order is that of the script: asking for s3 and s1 gives s1, then s3.
      const due = output.shots.filter((shot) => (asked.length > 0 ? asked.includes(shot.shotId) : isDue(shot)));
      if (due.length === 0) return "没有待生成的分镜关键帧";

      const entities = entitiesOf(tools);
      if (!entities) return "脚本实体表尚未同步，无法确认分镜关键帧的资产引用";
      // One shot without a ready reference stops the whole batch, so no part of it has been
      // submitted when the agent is told to bind the missing assets.
      const bare = due.filter((shot) => readySlots(shot, entities).length === 0);
      if (bare.length > 0) {
        return `以下镜头没有就绪资产参考图，未提交分镜关键帧：${bare.map(({ no }) => `#${no}`).join("、")}。请先用 canvas_script_asset 绑定或生成参考资产。`;
      }
      // Keyed by the shot object itself; the lookup further down works because it walks the same
      // `due` array. The nodes are narrowed to those of type 3d on this canvas, as other pictures
      // have no views to choose.
      const models3d = new Map(
        due.map((shot) => {
          const nodeIds = readySlots(shot, entities).map(({ nodeId }) => nodeId);
          return [shot, nodeIds.filter((id) => id !== undefined && nodeOf(id)?.type === "3d") as string[]];
        }),
      );
      // The views are chosen once for the 3D nodes of the whole batch, then dealt out per shot
      // below.
      const chosen = chooseModel3dViews(canvas, [...models3d.values()].flat(), reference3dSelections);
      if ("error" in chosen) return chosen.error;
      const model = chooseFrameModel(tools, named, template.imageGen?.model);
      if ("error" in model) return model.error;

      // Later spreads win: the script's image settings, then the model that passed the check, then
      // what this call asked for. Without a model id the script's own entry is left standing.
      const made = imageGenMetadataPatch({ ...template.imageGen, ...(model.id && { model: model.id }), ...settings });
      const managed = model.entry?.provider === "lumavane" && { managedImageModel: model.entry.id };
      const receipts = await tools.emit(
        due.map((shot): AgentCanvasOp => {
          // A shot gets the views of the 3D nodes it refers to itself. If shot 1 uses node A and
          // shot 2 uses node B, neither carries the other's choice, and a shot with no 3D node
          // gets no `reference3dViews` at all.
          const own = Object.entries(chosen.views).filter(([id]) => models3d.get(shot)?.includes(id));
          const views = own.length > 0 && { reference3dViews: Object.fromEntries(own) };
          const { shotId } = shot;
          const metadata = { ...made, ...views };
          return {
            type: "script_generate_storyboard",
            nodeId: scriptNodeId,
            shotId,
            settings: { metadata, ...managed },
          };
        }),
      );
      // Counted from the receipts and not from `due`: five shots sent and four applied reads as
      // four.
      const started = receipts.filter(({ status }) => status === "applied");
      const nodeIds = started.flatMap((receipt) => receipt.nodeIds ?? []);
      const places = nodeIds.length > 0 ? `图片节点：${nodeIds.join("、")}。` : "";
      const said = `已提交 ${started.length} 个镜头的分镜关键帧生成。${places}${GENERATION_WAIT_HINT}`;
      return outcomeText(receipts, said, "script_generate_storyboard");
    },
  }),
});

/**
 * The pictures of what a shot refers to. The page brings those that stand on another canvas, or only in the library, to
 * this one.
 */
const readySlots = ({ entityRefs }: ScriptShot, entities: readonly AgentScriptEntity[]) =>
  entityRefs
    .flatMap((entityId) => entities.find(({ id }) => id === entityId)?.refs ?? [])
    .filter(({ state }) => state === "ready");

/** Without a wish the model that the script was given for its images, as long as it takes references. */
function chooseFrameModel(tools: CanvasTools, named: string | undefined, ofScript: string | undefined): ChosenModel {
  // The 1 stands for "with references", as each shot here has at least one. An error about the
  // script's own model is dropped and the standard model steps in; an error about a model named in
  // the call is passed on, because then `own` is undefined and the second call checks that name.
  const own = !named?.trim() && ofScript ? chooseImageModel(tools, ofScript, 1) : undefined;
  return own && !("error" in own) ? own : chooseImageModel(tools, named, 1);
}
