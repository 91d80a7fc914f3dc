/*
 * Gives the agent five tools that edit the shots of a script node. Those that write shot content
 * turn the arguments into stored fields, look up sounds and entities, and only then send a list of
 * operations in which the shot comes before its references. Failures travel as plain strings: a
 * helper returns either its result or the text for the agent, and the caller passes that text on
 * with nothing sent. When a changed shot keeps a hand-written prompt or an old sound, the answer
 * names it so that the agent can bring it into line. No state is kept here between calls; each one
 * reads the canvas anew.
 */
import { isDeepStrictEqual } from "node:util";
import type { AgentCanvasOp } from "#lib/desktop/agent-canvas.ts";
import { buildShotVideoPrompt } from "#lib/script/prompts.ts";
import { createScriptShot } from "#lib/script/record.ts";
import type { ScriptRecord, ScriptShot, ShotAudioRef } from "../../../../web/src/types/script.ts";
import { given } from "./editing.ts";
import { entitiesOf, resolveEntityNames } from "./script-assets.ts";
import { findScript } from "./script-node.ts";
import { type CanvasTools, defineTool, fields, listOf, number, outcomeText, text } from "./tool.ts";

/**
 * A name in this list gets a parameter in the schema, is trimmed by readShot and, except for
 * storyboardPrompt, counts as a change of the film.
 */
const TEXTS = ["shotSize", "angle", "movement", "mood", "sfx", "dialogue", "storyboardPrompt"] as const;
/**
 * From the parameter that carries a node id to the field of the shot that stores the sound.
 */
const SOUNDS = { sfxAudioNodeId: "sfxAudio", dialogueAudioNodeId: "dialogueAudio" } as const;
/**
 * Enforced by the schema of the replace tool, so run never sees a longer list.
 */
const MOST_SHOTS = 50;

type ShotArguments = Partial<Pick<ScriptShot, (typeof TEXTS)[number] | "description" | "duration" | "entityRefs">>;
type SoundArguments = Partial<Record<keyof typeof SOUNDS, string>>;
/**
 * A new shot that may name the old one whose identity it continues.
 */
interface Replacement extends ShotArguments {
  replacesShotId?: string;
}

const SHOT = {
  description: text(),
  duration: number("秒"),
  ...Object.fromEntries(TEXTS.map((name) => [name, text()])),
  entityRefs: listOf(text()),
};
/**
 * Only update and add take sounds. Replace uses the plain SHOT, which is why it has to carry old
 * sounds over by itself.
 */
const SHOT_WITH_SOUNDS = { ...SHOT, sfxAudioNodeId: text(), dialogueAudioNodeId: text() };

/** What was said of a shot, in the form in which scripts keep it. */
function readShot({ description, duration, ...said }: ShotArguments): Partial<ScriptShot> {
  // Fields that weren't said are left out rather than set to undefined, so spreading the result
  // over a stored shot keeps the old values, while an empty text does overwrite. Durations are
  // rounded and never negative: 4.5 becomes 5 and -3 becomes 0. Entity names aren't returned, as
  // refer handles them.
  const texts = TEXTS.flatMap((name) => (said[name] === undefined ? [] : [[name, said[name].trim()]]));
  return {
    ...Object.fromEntries(texts),
    ...(duration !== undefined && { duration: Math.max(0, Math.round(duration)) }),
    ...(description !== undefined && { description, descriptionRich: [{ t: "text", v: description }] }),
  };
}

/** What a film is made of. A key frame has a prompt of its own, and changes no film before it is made anew. */
const FILMED = [
  ...TEXTS.filter((name) => name !== "storyboardPrompt"),
  ...(["description", "duration", "entityRefs", "sfxAudio", "dialogueAudio"] as const),
];

export function createShotTools(tools: CanvasTools) {
  const send = async (ops: readonly AgentCanvasOp[], applied: string) => outcomeText(await tools.emit(ops), applied);

  // A string result is the answer for the agent, so each caller must test for it before using the
  // script.
  const scriptOf = (nodeId: string, purpose = "无法操作分镜") => {
    const script = findScript(tools, nodeId);
    if (script === "no node") return `脚本节点 ${nodeId} 不存在`;
    return script === "no script" ? `节点 ${nodeId} 不是脚本节点，${purpose}` : script;
  };

  /** The prompt that outlives a change of its shot. One that the page had put together is put together anew there. */
  function writtenPrompt({ entityIds, globalStyle, template }: ScriptRecord, shot: ScriptShot): string | undefined {
    // Only entities that belong to this script count, since the comparison needs the prompt as it
    // would be composed for this very script.
    const cast = entitiesOf(tools)?.filter(({ id }) => entityIds.includes(id)) ?? [];
    // Composes the prompt again from the stored shot. It must get the shot as it was before the
    // change, or a composed prompt would differ from its own copy and pass for a written one.
    const own = buildShotVideoPrompt(shot, cast, globalStyle, template);
    return shot.finalPrompt === own ? undefined : shot.finalPrompt;
  }

  /** The sounds of a shot by the canvas's audio nodes. An empty id takes the sound away. */
  function readSounds(args: SoundArguments): Partial<ScriptShot> | string {
    const sounds: Partial<Record<(typeof SOUNDS)[keyof typeof SOUNDS], ShotAudioRef | undefined>> = {};
    for (const [parameter, field] of Object.entries(SOUNDS) as [keyof typeof SOUNDS, "sfxAudio" | "dialogueAudio"][]) {
      const id = args[parameter];
      // A sound that wasn't mentioned gets no key, so the stored one stays. An empty id does get a
      // key, with the value undefined, which overwrites the stored sound.
      if (id === undefined) continue;
      const node = tools.snapshot().nodes.find((one) => one.id === id);
      if (id && !node) return `音频节点 ${id} 不存在`;
      if (node && node.type !== "audio") return `节点 ${id} 不是音频节点`;
      const { storageKey, assetRef, mimeType, durationMs } = node?.metadata ?? {};
      // A sound needs at least one of the two references to its data; a node with neither would
      // give the shot an entry that points to nothing.
      if (node && !storageKey && !assetRef) return `音频节点 ${id} 缺少 storageKey，无法引用`;
      sounds[field] = node && {
        name: node.title || id,
        ...(storageKey && { storageKey }),
        ...(assetRef && { assetRef }),
        ...(mimeType && { mimeType }),
        ...(durationMs !== undefined && { durationMs }),
        audioNodeId: id,
      };
    }
    return sounds as Partial<ScriptShot>;
  }

  /** The operations that give shots their entities; nothing is sent when one of the names is unknown. */
  function refer(nodeId: string, shots: readonly { shotId: string; entityRefs?: string[] }[]) {
    // Blank names are dropped, and a shot left without names gets no operation below.
    const named = shots.map(({ shotId, entityRefs = [] }) => ({ shotId, names: entityRefs.filter(Boolean) }));
    const names = named.flatMap((shot) => shot.names);
    // The names of all shots are resolved together, so one unknown name in the last shot stops the
    // whole call before the first shot is written.
    const resolved = resolveEntityNames(tools, names);
    if ("error" in resolved) return resolved.error;
    const { ids } = resolved;
    const ops = named
      .filter((shot) => shot.names.length > 0)
      .map((shot) => {
        // When the lookup gives no ids, the operation carries the names alone.
        const entityIds = ids && shot.names.flatMap((name) => ids.get(name) ?? []);
        return { type: "script_resolve_shot_refs" as const, nodeId, ...shot, ...(entityIds && { entityIds }) };
      });
    return { ops, list: names.length > 0 ? `引用实体：${names.join("、")}` : "" };
  }

  return {
    update: defineTool<ShotArguments & SoundArguments & { nodeId: string; shotId: string }>({
      name: "canvas_script_update_shot",
      label: "修改镜头",
      description: `修改脚本节点的一条镜头，按 shotId 定位，no 和 origin 不可修改。支持全部字段：description、shotSize、angle、movement、duration、mood（自由文本）、sfx、dialogue、storyboardPrompt（静态关键帧提示词，${SENT_AS_IS}；空文本表示未设置）、entityRefs（${ENTITY_NAMES}）以及 sfxAudioNodeId / dialogueAudioNodeId（${SOUND_NODES}）。`,
      promptSnippet: "按 shotId 更新脚本节点中一条镜头的任意字段（含实体名称引用列表）。",
      parameters: fields({ nodeId: text(), shotId: text(), ...SHOT_WITH_SOUNDS }, ["nodeId", "shotId"]),
      changes: true,
      run({ nodeId, shotId, ...args }) {
        const script = scriptOf(nodeId);
        if (typeof script === "string") return script;
        const shot = script.output.shots.find((one) => one.shotId === shotId);
        if (!shot) return `未找到镜头 ${shotId}（节点 ${nodeId}）`;
        const sounds = readSounds(args);
        if (typeof sounds === "string") return sounds;
        const references = refer(nodeId, [{ shotId, entityRefs: args.entityRefs }]);
        if (typeof references === "string") return references;
        const said = readShot(args);
        // The shot still refers to its entities, so its new text names them too.
        const runs = said.descriptionRich && [
          ...said.descriptionRich,
          ...shot.descriptionRich.filter(({ t }) => t === "ref"),
        ];
        // Later parts win: the stored shot, then what was said, then the sounds. Entities are
        // missing here because their own operation sets them.
        const changed = { ...shot, ...said, ...sounds, ...(runs && { descriptionRich: runs }) };
        const [bound] = references.ops;
        // Serves the comparison only: the shot as it will be once its entities are bound. Without
        // this, a change of entities alone would pass for the same film.
        const filmed = { ...changed, ...(bound && { entityRefs: bound.entityIds }) };
        // The comparison goes by content, because descriptions and sounds have just been built as
        // new objects. If only storyboardPrompt changes, the film counts as the same and
        // finalPrompt stays as it is.
        const isSameFilm = FILMED.every((field) => isDeepStrictEqual(filmed[field], shot[field]));
        // For a different film the prompt falls back to a draft: a written one is kept as text,
        // and a composed one is dropped.
        const draft = { ...changed, finalPrompt: writtenPrompt(script, shot), composed: false };
        return send(
          [{ type: "script_upsert_shot", nodeId, shot: isSameFilm ? changed : draft }, ...references.ops],
          `已更新镜头 ${shotId}${references.list && `（${references.list}）`}${isSameFilm ? "" : leftovers([draft], [shot])}`,
        );
      },
    }),

    add: defineTool<ShotArguments & SoundArguments & { nodeId: string }>({
      name: "canvas_script_add_shot",
      label: "追加镜头",
      description: `向脚本节点追加一条镜头，写入全部字段（description、shotSize、angle、movement、duration、mood、sfx、dialogue、storyboardPrompt、sfxAudioNodeId、dialogueAudioNodeId、entityRefs）。storyboardPrompt 为静态关键帧提示词（进行中的瞬间，无运镜和声音；${SENT_AS_IS}），空文本表示未设置。entityRefs 为${ENTITY_NAMES}。两个音频 id 为${SOUND_NODES}。镜头序号自动编排。`,
      promptSnippet: "向脚本节点追加一条镜头（全字段 + 实体名称引用）。可携带画布音频节点 id 作为音效/台词音频。",
      parameters: fields({ nodeId: text(), ...SHOT_WITH_SOUNDS }, ["nodeId"]),
      changes: true,
      run({ nodeId, ...args }) {
        const script = scriptOf(nodeId);
        if (typeof script === "string") return script;
        const sounds = readSounds(args);
        if (typeof sounds === "string") return sounds;
        // The shot is created before its references are resolved, since they need its new shotId.
        // Nothing has been sent by then, so an unknown name leaves no half-made shot behind.
        const shot = createScriptShot(0, { origin: "manual", ...readShot(args), ...sounds });
        const references = refer(nodeId, [{ shotId: shot.shotId, entityRefs: args.entityRefs }]);
        if (typeof references === "string") return references;
        return send(
          [{ type: "script_upsert_shot", nodeId, shot }, ...references.ops],
          `已追加镜头（描述：${shot.description.slice(0, 40)}…）${references.list && `，${references.list}`}`,
        );
      },
    }),

    delete: defineTool<{ nodeId: string; shotId: string }>({
      name: "canvas_script_delete_shot",
      label: "删除镜头",
      description: "删除脚本节点的一条镜头（按 shotId），序号自动重排。",
      promptSnippet: "按 shotId 删除脚本节点中的一条镜头。",
      parameters: fields({ nodeId: text(), shotId: text() }, ["nodeId", "shotId"]),
      changes: true,
      run({ nodeId, shotId }) {
        const script = scriptOf(nodeId);
        if (typeof script === "string") return script;
        // The shotId isn't looked up here. If the canvas doesn't apply the operation, outcomeText
        // tells the reason instead of this text.
        return send([{ type: "script_delete_shot", nodeId, shotId }], `已删除镜头 ${shotId}`);
      },
    }),

    replace: defineTool<{ nodeId: string; shots: Replacement[] }>({
      name: "canvas_script_replace_shots",
      label: "替换分镜",
      description: `整体替换脚本节点的全部镜头（清空现有镜头后写入新列表）。每次调用都写入完整的创作结果；要保留部分旧镜头，先用 canvas_get_state 读取并合并进 shots。改进已有脚本时，逐镜传 replacesShotId=旧 shotId 延续镜头身份，该镜头的音频、finalPrompt（退回草稿）以及已生成的分镜图和视频映射会保留；镜头顺序有变时必须逐镜传；镜头数量和顺序完全一致时可全部不传，系统按位沿用。镜头支持 storyboardPrompt（静态关键帧提示词，进行中的瞬间，无运镜和声音；${SENT_AS_IS}；空文本表示未设置）。entityRefs 为${ENTITY_NAMES}。`,
      promptSnippet: "一次性替换脚本节点全部分镜（整批写入，含实体名称引用；迭代时回带 replacesShotId 延续镜头身份）。",
      parameters: fields(
        { nodeId: text(), shots: listOf(fields({ ...SHOT, replacesShotId: text() }), { maxItems: MOST_SHOTS }) },
        ["nodeId", "shots"],
      ),
      changes: true,
      run({ nodeId, shots: wanted }) {
        const script = scriptOf(nodeId, "无法写入分镜");
        if (typeof script === "string") return script;
        const { output } = script;
        // An empty list is refused only while the node is generating. Otherwise it is a valid way
        // to remove all shots.
        if (wanted.length === 0 && output.status === "generating") {
          return "生成中的脚本节点不接受空分镜：请写入完整镜头列表（或等我方解除生成态后再操作）";
        }
        // Has one entry for each wanted shot, in the same order: the old id to continue, or
        // undefined for a new shot.
        const kept = keepShotIds(wanted, output.shots);
        if (typeof kept === "string") return kept;
        const shots = wanted.map((said, index) => {
          const old = output.shots.find(({ shotId }) => shotId === kept[index]);
          const { shotId, sfxAudio, dialogueAudio } = old ?? {};
          // Whoever replaces shots can't say these.
          const carried = given({ shotId, sfxAudio, dialogueAudio, finalPrompt: old && writtenPrompt(script, old) });
          // What is carried over comes last, so the old id and sounds hold. Numbers start at 1 and
          // follow the new order.
          return createScriptShot(index + 1, { origin: "manual", ...readShot(said), ...carried });
        });
        // The ids come from the finished shots and the names from the arguments, matched by
        // position, so both lists must keep the same order.
        const references = refer(
          nodeId,
          shots.map(({ shotId }, index) => ({ shotId, entityRefs: wanted[index]?.entityRefs })),
        );
        if (typeof references === "string") return references;
        const carried = kept.filter(Boolean).length;
        const details = [`共 ${shots.length} 条`, carried > 0 && `沿用 ${carried} 条旧镜头身份`, references.list];
        // The shots are replaced first, because the reference operations name ids that may exist
        // only after that.
        return send(
          [{ type: "script_replace_shots", nodeId, shots }, ...references.ops],
          `已替换脚本节点 ${nodeId} 全部分镜（${details.filter(Boolean).join("，")}）。镜头已写入，生成态将由系统解除${leftovers(shots, output.shots)}`,
        );
      },
    }),

    reorder: defineTool<{ nodeId: string; shotIds: string[] }>({
      name: "canvas_script_reorder_shots",
      label: "重排镜头",
      description: "重排脚本节点的镜头顺序（给出全部 shotId 的新顺序）。",
      promptSnippet: "按给定 shotId 顺序重排脚本节点镜头。",
      parameters: fields({ nodeId: text(), shotIds: listOf(text()) }, ["nodeId", "shotIds"]),
      changes: true,
      run({ nodeId, shotIds }) {
        const script = scriptOf(nodeId);
        if (typeof script === "string") return script;
        // The ids are passed on in the order given, and the receipts decide whether the agent is
        // told of success.
        return send([{ type: "script_reorder_shots", nodeId, shotIds }], `已重排 ${shotIds.length} 条镜头`);
      },
    }),
  };
}

/** The id that each new shot takes over from an old one, whose pictures and films it keeps. */
function keepShotIds(wanted: readonly Replacement[], old: readonly ScriptShot[]): (string | undefined)[] | string {
  const named = wanted.map(({ replacesShotId }) => replacesShotId?.trim() || undefined);
  // Without any id, equal counts mean the same shots in the same places. With 3 old and 4 wanted
  // shots nothing can be matched by position, so all 4 are new.
  if (!named.some(Boolean) && wanted.length === old.length) return old.map(({ shotId }) => shotId);
  for (const [index, id] of named.entries()) {
    if (!id) continue;
    if (!old.some(({ shotId }) => shotId === id)) {
      return `replacesShotId ${id} 在该脚本节点不存在。请先 canvas_get_state 读取当前镜头列表，为要保留的镜头逐镜传旧 shotId（镜头数与顺序完全一致时可全部不传，系统按位沿用）`;
    }
    // An id found earlier in the list is a repeat: in a, b, a the third entry has its first place
    // at 0, which is below 2. Two shots with one id couldn't be told apart later.
    if (named.indexOf(id) < index) {
      return `replacesShotId ${id} 被多条镜头重复使用：每个旧 shotId 只能延续给一条新镜头`;
    }
  }
  // Once a single id is given, shots without one are new, even if the counts agree.
  return named;
}

/** What changed shots still have from before, and may no longer fit them. */
function leftovers(shots: readonly ScriptShot[], before: readonly ScriptShot[]): string {
  const idsOf = (isMeant: (shot: ScriptShot) => unknown) =>
    shots
      .filter(isMeant)
      .map(({ shotId }) => shotId)
      .join("、");
  // The callers have already removed composed prompts, so any prompt still here was written by
  // hand or by the agent.
  const prompts = idsOf(({ finalPrompt }) => finalPrompt);
  const sounds = idsOf((shot) => {
    // Matched by id and not by position, as shots may have moved.
    const old = before.find(({ shotId }) => shotId === shot.shotId);
    // Compares sounds by identity on purpose: a carried sound is the very same object, while
    // readSounds builds a new one. So a sound that was just chosen again isn't reported, even if
    // it comes from the same node.
    const isOld = (text: "sfx" | "dialogue") =>
      shot[`${text}Audio`] && shot[`${text}Audio`] === old?.[`${text}Audio`] && shot[text] !== old?.[text];
    return isOld("sfx") || isOld("dialogue");
  });
  // Each part is empty when it has no ids. The texts start with a full stop because they continue
  // the caller's sentence.
  return `${prompts && OLD_PROMPTS + prompts}${sounds && OLD_SOUNDS + sounds}`;
}

const OLD_PROMPTS =
  "。以下镜头保留了原来的 finalPrompt，已退回草稿，要由用户重新确认；与新内容不符之处，请在原文上修改，用 canvas_script_compile_prompts 写回：";
const OLD_SOUNDS =
  "。以下镜头的音效或台词文字已变，音频仍是原来的；不再适用时，用 canvas_script_update_shot 更换或清除：";

/** Of the prompt of a key frame. */
export const SENT_AS_IS = "原样发给生图模型，要写出画风和每个人物的名字、外貌";
/**
 * Shared by the descriptions of update, add and replace. It is read when createShotTools runs, by
 * which time the module has loaded, so it can stand below its use.
 */
const ENTITY_NAMES =
  "实体名称列表，必须是已创建资产的实体名，先用 canvas_script_asset 创建；有不存在的名称时整次调用失败，并列出可用实体";
const SOUND_NODES = "画布音频节点 id，空文本清除该音频";
