import { loadAgentModel, missingModelHint } from "../../agent/model-source/agent-model.ts";
import { useAgentPanelStore } from "../../agent/state/panel-store.ts";
import type { CanvasHost } from "../../canvas/open/host-contract.ts";
import { currentLanguage } from "../../ui/i18n/runtime.ts";

/** The agent answers in the language of a prompt, and the user hasn't written this one. */
const ANSWER = { "zh-CN": "用中文回答", "en-US": "用英文回答" } as const;

/** What the agent is asked for. Its skill for films, which the first word calls, is written in Chinese as well. */
export const directorCommand = (scriptNodeId: string): string =>
  [
    `/lumavane-director 优化脚本节点提示词，目标节点 ${scriptNodeId}。`,
    "先用 canvas_get_state 了解该节点的全部镜头、实体和全局风格，再按技能中 prompt-compiler 一节的交付规则，针对所用模型为每个镜头润色 finalPrompt。",
    "交付规则：运镜在全文只写一次，正文不重复开头的参数；声音用官方符号标注，音效写在 <> 里，音乐写在（）里，台词写在 {} 里；结尾另起一段写约束；资产名称直接写进描述的句子；全文只用一种语言；不堆砌与镜头氛围相矛盾的元素。",
    `全部润色完后只调用一次 canvas_script_compile_prompts，把所有镜头一并写回：nodeId 为 ${scriptNodeId}，每个镜头一项 {shotId, finalPrompt}。`,
    `只写回 finalPrompt，不改动镜头的其他字段；写回后逐个镜头用一句话说明优化了什么，${ANSWER[currentLanguage()]}。`,
  ].join("\n");

/** Has the agent of the canvas polish the prompts of all shots. What it writes comes into the script by itself. */
export async function composeWithDirector(host: CanvasHost, scriptNodeId: string): Promise<void> {
  const { config, missing = "agent.pi.notConfigured" } = await loadAgentModel();
  if (!config) {
    host.notify("warning", host.t(missingModelHint(missing)));
    return;
  }
  useAgentPanelStore.getState().submitPrompt(host.canvasId, directorCommand(scriptNodeId));
  host.notify("info", host.t("canvas.scriptCompose.aiComposeQueued"));
}
