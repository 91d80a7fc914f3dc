/*
 * Prepares a character, scene or prop for a script, and resolves the entity names that shots use.
 * The tool checks its arguments, finds the entity by name or starts a new one, then takes one of
 * several ways: bind given pictures, keep a ready one, stop at the entity, or generate a reference
 * image. Each way that changes something ends in `send`, which puts the entity and its link to the
 * script ahead of further operations. `readWords` is shared with the reading tools and remembers
 * per session which entity words the agent knows.
 */
import type { ToolDefinition } from "@earendil-works/pi-coding-agent";
import { fieldsOf } from "#lib/agent/plain.ts";
import type { AgentScriptEntity } from "#lib/desktop/agent.ts";
import type { AgentCanvasNode, AgentCanvasOp } from "#lib/desktop/agent-canvas.ts";
import { randomId } from "#lib/ids.ts";
import { ENTITY_WORDS, type EntityWords, GROUP_LABEL, newRefSlot, SCRIPT_ENTITY_GROUPS } from "#lib/script/entities.ts";
import { imageGenMetadataPatch } from "#lib/script/generation-templates.ts";
import { isAtWork } from "#lib/script/node-picture.ts";
import { composeEntityRefPrompt } from "#lib/script/prompts.ts";
import type { EntityRefSlot, ScriptEntityGroup } from "../../../../web/src/types/script.ts";
import { providerOptions } from "./generation-parameters.ts";
import { checkModel, chooseImageModel } from "./models.ts";
import { type CanvasTools, defineTool, fields, flag, listOf, number, oneOf, outcomeText, text } from "./tool.ts";
import { GENERATION_WAIT_HINT } from "./wait-hint.ts";

/** Nothing before the page has told of them. */
export const entitiesOf = ({ told, snapshot }: CanvasTools): AgentScriptEntity[] | undefined =>
  told.entities?.filter(({ projectId }) => projectId === snapshot().projectId);

/**
 * Blank fields are left out and the rest keep their exact text, so a missing key means that
 * nothing is written there.
 */
const wordsOf = (entity: AgentScriptEntity): EntityWords =>
  Object.fromEntries(ENTITY_WORDS.flatMap((field) => (entity[field]?.trim() ? [[field, entity[field]]] : [])));

/** What the model of each session has read about entities, or written itself. */
const readWords = new WeakMap<CanvasTools, Map<string, EntityWords>>();

/**
 * Replaces the whole record of an entity, so a field emptied since the last reading vanishes from
 * it. Entities not passed in keep what was noted before. The map hangs on the `tools` object and
 * goes when that does.
 */
export function noteRead(tools: CanvasTools, entities: readonly AgentScriptEntity[]): void {
  const read = readWords.get(tools) ?? new Map<string, EntityWords>();
  for (const entity of entities) read.set(entity.id, wordsOf(entity));
  readWords.set(tools, read);
}

const givesPicture = ({ type, referenceKind }: AgentCanvasNode): boolean =>
  type === "image" || referenceKind === "image";

interface AssetArguments extends EntityWords {
  scriptNodeId: string;
  group: ScriptEntityGroup;
  name: string;
  model?: string;
  providerOptions?: object;
  size?: string;
  quality?: string;
  background?: string;
  count?: number;
  refNodeIds?: string[];
  generate?: boolean;
}

export const createScriptAssetTool = (tools: CanvasTools): ToolDefinition =>
  defineTool<AssetArguments>({
    name: "canvas_script_asset",
    label: "生成脚本资产",
    description: DESCRIPTION,
    promptSnippet:
      "为脚本创建角色/场景/道具资产（默认不生成参考图，用户明确许可后传 generate=true 才生成）；画布已有图片用 refNodeIds 绑定为实体参考图。",
    parameters: fields(
      {
        scriptNodeId: text(),
        group: oneOf(SCRIPT_ENTITY_GROUPS),
        name: text(),
        role: text(),
        appearance: text(),
        consistency: text(),
        imagePrompt: text(),
        model: text("models_list 返回的 id"),
        providerOptions,
        size: text(),
        quality: text(),
        background: text(),
        count: number(),
        refNodeIds: listOf(text("已有画布 image 节点 id：绑定为该实体参考图槽位（source=canvas），不建节点不生成")),
        generate: flag("true = 生成参考图（仅在用户明确许可后传；默认不生成，只建实体与槽位）"),
      },
      ["scriptNodeId", "group", "name"],
    ),
    changes: true,
    // The order of the branches matters: pictures to bind win over `generate`, a ready picture
    // wins over a new one, and a running generation isn't started twice. The refusals return
    // before `send`, so they change nothing.
    async run({ scriptNodeId, group, role, appearance, consistency, imagePrompt, generate, ...args }) {
      const { projectId, nodes } = tools.snapshot();
      const name = args.name.trim();
      if (!nodes.some(({ id }) => id === scriptNodeId)) {
        return `脚本节点 ${scriptNodeId} 不存在，请先用 canvas_generate_script 创建`;
      }
      if (!name) return "name 不能为空";
      // Duplicates must go before counting: the same node given twice would otherwise ask for two
      // slots.
      const pictures = [...new Set(args.refNodeIds?.map((id) => id.trim()).filter(Boolean))];
      const useless = pictures.filter((id) => !nodes.some((node) => node.id === id && givesPicture(node)));
      if (useless.length > 0) {
        return `refNodeIds 含不存在或不能作为图片参考的节点：${useless.join("、")}（接受 image 节点及 referenceKind=image 的 3D/插件节点；先用 canvas_get_state 确认 id）`;
      }
      // Without generation the name is merely checked, and none is fine. With it a model that
      // works from text alone is wanted, hence the 0 references, and the standard one fills in for
      // a missing name.
      const model = generate ? chooseImageModel(tools, args.model, 0) : checkModel(tools, args.model, "image");
      if ("error" in model) return model.error;
      const entities = entitiesOf(tools);
      // Without them a second entity of the same name could arise.
      if (!entities) return "脚本实体表尚未同步，请稍后重试";

      // Matched by name alone, so another `group` corrects the entity instead of creating a second
      // one.
      const existing = entities.find((entity) => entity.name === name);
      const entityId = existing?.id ?? `ent_${randomId(10)}`;
      // A new entity gets a slot for each picture, and one if there are none: three pictures give
      // three slots, no picture gives one. An existing entity keeps the slots it has.
      const slots: Pick<EntityRefSlot, "id" | "state">[] = existing?.refs ?? newSlots(Math.max(1, pictures.length));
      // Empty strings are dropped along with missing fields, so this tool can rewrite a field but
      // not clear it.
      const told: EntityWords = Object.fromEntries(
        Object.entries({ role, appearance, consistency, imagePrompt }).filter(([, value]) => value),
      );
      // `refs` goes along for a new entity only; sending it for an existing one would put the
      // slots read earlier against whatever they hold by then.
      const entity = {
        id: entityId,
        projectId,
        group,
        name,
        ...told,
        ...(!existing && { refs: slots as EntityRefSlot[] }),
      };
      const send = async (said: string, ...more: AgentCanvasOp[]) => {
        // Taken before the emit, since `noteRead` below overwrites it. An entity that was never
        // read goes with an empty record, which tells the receiver that the agent knew none of its
        // words.
        const read = readWords.get(tools)?.get(entityId) ?? {};
        const receipts = await tools.emit([
          { type: "script_entity_upsert", entity, ...(existing && { read }) },
          { type: "script_bind_entity", nodeId: scriptNodeId, entityId },
          ...more,
        ]);
        const outcome = outcomeText(receipts, said, "run_generation");
        // The table is read again because the emit may have changed it, or the user may have. If
        // the entity isn't there, the plain outcome has to do.
        const now = entitiesOf(tools)?.find(({ id }) => id === entityId);
        if (!now) return outcome;
        // On another canvas the model has no other place to read what the user has written.
        noteRead(tools, [now]);
        // Lists stored fields that differ from what this call sent, including those it didn't
        // mention. If it sent only `appearance` and that was stored as sent, a stored `role` still
        // shows up, while `appearance` doesn't.
        const others = Object.entries(wordsOf(now)).filter(
          ([field, words]) => words !== told[field as keyof typeof told],
        );
        const saved = JSON.stringify(Object.fromEntries(others));
        return others.length > 0 ? `${outcome}\n「${name}」已保存的内容：${saved}` : outcome;
      };

      const label = GROUP_LABEL[group];
      const head = existing
        ? `实体「${name}」（${label}，group=${group}）已存在，已原地更新字段（entityId=${entityId}）`
        : `已创建${label}资产「${name}」（group=${group}，entityId=${entityId}）`;
      const use = `后续镜头 entityRefs 引用实体名「${name}」`;

      if (pictures.length > 0) {
        const empty = slots.filter(({ state }) => state === "empty");
        // All or nothing: with two empty slots and three pictures none is bound. Slots that aren't
        // empty are left alone and never overwritten here.
        if (empty.length < pictures.length) {
          return `实体「${name}」空参考槽不足：空槽 ${empty.length} 个 < 待绑节点 ${pictures.length} 个。请在脚本 Studio 资产抽屉增加参考槽，或改用新实体名`;
        }
        const assigned = pictures.map((nodeId, index): AgentCanvasOp => {
          // The check above guarantees a slot for each index; the fallback is there for the type.
          const refId = empty[index]?.id ?? "";
          return { type: "script_assign_entity_ref", entityId, refId, nodeId };
        });
        const said = `${head}；已绑定 ${pictures.length} 个画布参考图（source=canvas，不触发生成）。${use}`;
        return send(said, ...assigned);
      }
      // Even with `generate` no new image is made here, though the words are still saved.
      // `NEW_LOOK` tells the agent how to get a changed appearance.
      if (slots.some(({ state }) => state === "ready")) {
        return send(`${head}；已有参考图${generate ? "，跳过生成" : ""}。${use}。${NEW_LOOK}`);
      }
      if (!generate) {
        const state = existing ? "未生成参考图" : "槽位已建、未生成参考图";
        return send(`${head}；${state}（默认不生成，用户明确许可后传 generate=true）。${use}`);
      }
      // The snapshot is searched for a node that carries this entity in its metadata and is still
      // at work, so a repeated call points to that node instead of paying for a second image.
      const running = nodes.find(
        (node) => fieldsOf(node.metadata.scriptEntityRef)?.entityId === entityId && isAtWork(node),
      );
      if (running) {
        return send(`${head}；参考图正在生成（图片节点 ${running.id}），未重复提交。${GENERATION_WAIT_HINT}`);
      }
      // An empty slot comes first. If there is none, the first slot is used again, which can't be
      // a ready one as those returned above.
      const slot = slots.find(({ state }) => state === "empty") ?? slots[0];
      if (!slot) return `实体「${name}」没有任何参考槽位，无法生成参考图；请改用新实体名`;

      const nodeId = `image-${randomId()}`;
      // The new words lie over the stored ones, so the prompt is built from the complete entity
      // even if the call changed a single field.
      const prompt = composeEntityRefPrompt({ ...existing, ...told, group, name });
      // `count` stands before `args` as a default that the call may override; `model` stands after
      // them so that the checked id replaces the raw text.
      const metadata = {
        prompt,
        scriptEntityRef: { entityId, refId: slot.id },
        ...imageGenMetadataPatch({ count: 1, ...args, model: model.id }),
        ...(args.providerOptions && { providerOptions: args.providerOptions }),
      };
      const said = existing
        ? `${head}；已就绪参考图生成（图片节点 ${nodeId}）。`
        : `${head}并开始生成参考图（图片节点 ${nodeId}）。${use}。`;
      // The node's id is made up front because the later operations name it: add the node, connect
      // it, then run it.
      return send(
        `${said}${GENERATION_WAIT_HINT}`,
        {
          type: "add_node",
          id: nodeId,
          nodeType: "image",
          title: `${name} · 参考图`,
          anchorNodeIds: [scriptNodeId],
          metadata,
        },
        { type: "connect_nodes", fromNodeId: scriptNodeId, toNodeId: nodeId },
        { type: "run_generation", nodeId, mode: "image", prompt },
      );
    },
  });

/** New words change no picture: whoever believes it pays for storyboard images with the old look. */
const NEW_LOOK =
  "分镜图仍会使用旧参考图。要换造型：用 canvas_run_generation 从旧参考图改出新图，以新实体名和 refNodeIds 绑定，再把相关镜头的 entityRefs 改为新实体名";

/**
 * The first slot is plain "sheet" and numbering starts at the second: three slots give sheet,
 * sheet 2, sheet 3.
 */
const newSlots = (count: number): EntityRefSlot[] =>
  Array.from({ length: count }, (_, index) => newRefSlot(index === 0 ? "sheet" : `sheet ${index + 1}`));

/** The entities that shots name. Nothing when the page has told of none yet: it then looks for them itself. */
export function resolveEntityNames(
  tools: CanvasTools,
  names: readonly string[],
): { ids?: Map<string, string> } | { error: string } {
  const entities = entitiesOf(tools);
  if (!entities) return {};
  // Of two with one name the first counts, as when an asset is changed by its name.
  const ids = new Map(entities.toReversed().map(({ name, id }) => [name, id]));
  // A single unknown name fails the whole request, and is reported once even if many shots use it.
  const missing = [...new Set(names.filter((name) => !ids.has(name)))];
  if (missing.length === 0) return { ids };
  const available = entities.map(({ name, group }) => `${name}（${GROUP_LABEL[group]}）`).join("、");
  return {
    error: `实体引用未找到：${missing.join("、")}。entityRefs 必须是已创建资产的实体名（画布节点 id 不能作为引用——画布图请用 canvas_script_asset 的 refNodeIds 绑为实体参考图）。当前项目可用实体：${available || "（无，请先创建资产）"}。`,
  };
}

const DESCRIPTION =
  "为脚本节点准备一个资产（角色/场景/道具），并写全生成字段：name、role（定位：角色写主角或配角，场景写主要或过渡，道具写关键或装饰）、appearance（定义：角色写外貌与性格，场景写环境与空间，道具写形态与材质）、consistency 和 imagePrompt。生成参考图时，节点提示词由这些字段自动拼成，以 imagePrompt 为主体，不必把 appearance 抄进 imagePrompt。默认只创建实体与槽位，不生成参考图；只有用户明确许可后才传 generate=true，届时通过「sheet」槽位的画布图片生成节点生成，并自动写回。scriptNodeId 为目标脚本节点。group 按含义选择：character 是人物，scene 是地点或环境，item 是物件（场景资产不能传成 character）。model/size/quality/background/count/providerOptions 控制参考图生成，count 不传为 1 张，model 取 models_list 返回的 id。refNodeIds（画布图片节点 id）把已有图片绑为该实体的参考图，不新建节点、不触发生成；画布上已有的参考图（如产品图）应当这样进入实体。同名实体已存在时原地更新（可纠正 group），不会重复创建：只传还空着的字段，用户要求改动时才改写已有的。";
