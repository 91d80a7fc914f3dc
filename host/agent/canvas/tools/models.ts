import type { AgentModelEntry } from "#lib/desktop/agent.ts";
import type { ModelCapability } from "../../../../web/src/types/ai-config.ts";
import type { CanvasTools } from "./tool.ts";

/** The model to use: none, one that nobody could check yet, or one of the catalogue. */
export type ChosenModel = { id?: string; entry?: AgentModelEntry } | { error: string };

/** A model that was named must be one of the catalogue, once there is one. */
export function checkModel({ told }: CanvasTools, named: string | undefined, capability: ModelCapability): ChosenModel {
  const id = named?.trim();
  if (!id) return {};
  if (!told.models) return { id };
  const entry = told.models.find((model) => model.id === id);
  if (!entry) return { error: `模型 ${id} 不存在；请调用 models_list 获取可用列表后逐字复制 id` };
  if (entry.capability !== capability) {
    return {
      error: `模型 ${id} 是 ${entry.capability} 模型，不是 ${capability} 模型；请调用 models_list（capability="${capability}"）重新选择`,
    };
  }
  return { id, entry };
}

/** Like `checkModel`, for a picture with so many references; without a name the standard model that suits them. */
export function chooseImageModel(tools: CanvasTools, named: string | undefined, references: number): ChosenModel {
  const checked = checkModel(tools, named, "image");
  const { models } = tools.told;
  if ("error" in checked || !models) return checked;
  const { entry } = checked;
  if (entry && takes(entry, references)) return checked;
  if (entry) {
    return {
      error:
        references === 0
          ? `模型 ${entry.id} 需要参考图；请添加参考节点，或从 models_list 选择文生图模型`
          : `模型 ${entry.id} 不接受参考图；请移除参考节点，或从 models_list 选择支持图片输入的模型`,
    };
  }
  const suitable = models.filter((model) => model.capability === "image" && takes(model, references));
  const chosen = suitable.find(({ isDefault }) => isDefault) ?? suitable[0];
  if (chosen) return { id: chosen.id, entry: chosen };
  return { error: references === 0 ? "当前没有可用于文生图的模型" : "当前没有支持参考图的生图模型" };
}

const takes = ({ inputMode, requiresReference }: AgentModelEntry, references: number) =>
  references === 0 ? !requiresReference && inputMode !== "image" : inputMode !== "text";
