import { isAiConfigReady } from "../../generation/config/model-config.ts";
import { withReferenceImageSession } from "../../generation/references/session.ts";
import { useLastOrders } from "../../generation/tasks/last-orders.ts";
import { type ExecutionPlan, resolveExecutionMode } from "../../generation/tasks/plan.ts";
import { getNodeTypeDefinition, writesBackToSelf } from "../../project/model/node-registry.ts";
import { isBuiltinNodeType } from "../../project/model/node-types.ts";
import type { AiConfig, ModelCapability } from "../../types/ai-config.ts";
import type { CanvasNode, GenerationMode } from "../../types/canvas.ts";
import { isFalMediaConfig } from "../node-settings/fal-config.ts";
import { resolveNodeGenerationConfig } from "../node-settings/node-config.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import { withPresentLabels } from "./mention-references.ts";
import { drawModels, referencedModels } from "./model-views.ts";
import { composeNodeRequest, inputsSourceOf } from "./node-request.ts";
import { type Payload, preparePayload } from "./payload.ts";
import { lacksPlanModels, waitForPlanModels } from "./plan-models.ts";
import { generateFilm } from "./results/films.ts";
import { generateImages } from "./results/images.ts";
import { fillNodeItself } from "./results/own-picture.ts";
import { closeStoppedRun, failRun } from "./results/settle.ts";
import { generateSound } from "./results/sounds.ts";
import { generateTexts, textToRevise } from "./results/texts.ts";
import { errorText, findNode, keepRun, type Run, type RunOptions } from "./run.ts";
import { generationServices } from "./services.ts";

export type { RunOptions, StartedRun } from "./run.ts";

const RESULTS = { image: generateImages, video: generateFilm, audio: generateSound, text: generateTexts };

/** Whether a picture is for the node itself, such as a panorama. Anything else that is made from it gets a node. */
const fillsItself = (source: CanvasNode | undefined, mode: ModelCapability): boolean =>
  source !== undefined && mode === "image" && writesBackToSelf(source.type);

/** How the configured model is asked; nothing, and the reason told, when it can't be, or when the user has quit. */
export function planExecution(
  host: CanvasHost,
  config: AiConfig,
  { capability, phase, source }: { capability: ModelCapability; phase: "first" | "retry"; source?: CanvasNode },
): ExecutionPlan | undefined {
  if (useLastOrders.getState().areOver) return undefined;
  if (!isAiConfigReady(config, config.model, capability)) {
    host.openSettings(true);
    return undefined;
  }
  // A node that fills itself waits for its picture, whoever makes that.
  if (fillsItself(source, capability)) return { mode: "direct", capability, phase };
  const pluginHost = source !== undefined && !isBuiltinNodeType(source.type) && !isFalMediaConfig(config);
  try {
    return resolveExecutionMode({ config, capability, phase, pluginHost });
  } catch (error) {
    host.notify("error", errorText(host, error));
    return undefined;
  }
}

/** A text that is there already is revised; some nodes say more about what they show. */
function textToSend({ host, source, config, prompt: written }: Run, mode: GenerationMode): string {
  const [nodes, connections] = [host.getNodes(), host.getConnections()];
  const prompt = source ? withPresentLabels(written, { node: source, mode, config, nodes, connections }) : written;
  if (source && fillsItself(source, mode)) {
    return `${getNodeTypeDefinition(source.type)?.useBuiltinPanel?.promptPrefix ?? ""}${prompt.trim()}`;
  }
  const revised = mode === "text" && textToRevise(source);
  return revised ? host.t("canvas.projectPage.editTextPrompt", { source: revised, prompt }) : prompt;
}

async function readRequest(run: Run, nodeId: string, mode: GenerationMode): Promise<Payload | undefined> {
  const { host, services, config, source, controller } = run;
  const canvas = () => ({ nodeId, mode, config, nodes: host.getNodes(), connections: host.getConnections() });
  const models = referencedModels(host, [nodeId, inputsSourceOf(canvas())]);
  // Without any, the request is put together from what the user sees in this moment.
  if (models.length > 0) await drawModels(host, models);
  const context = composeNodeRequest({
    ...canvas(),
    prompt: textToSend(run, mode),
    resolveAsset: services.resolveAsset,
  });
  const isEmpty = !context.prompt.trim() && (mode === "text" || mode === "audio");
  if (isEmpty) return undefined;
  const { mask: kept, content, providerOptions } = source?.metadata ?? {};
  const { signal } = controller;
  // A local edit that didn't succeed is one still, when it is told in other words.
  const mask = mode === "image" && !content && context.referenceImages.length > 0 ? kept : undefined;
  const asked = mask ? { ...context, prompt: maskPrompt(host, context.prompt) } : context;
  return preparePayload(asked, { config, mode, mask, providerOptions, signal });
}

/** How a model is told to leave alone what isn't painted. */
export const maskPrompt = (host: CanvasHost, prompt: string): string =>
  host.t("canvas.projectPage.maskPrompt", { prompt: prompt.trim() });

/** Sees a run to its end. Its outcome stands on the canvas; it never fails. */
export async function settleRun(run: Run, work: () => Promise<void>): Promise<void> {
  const { host, controller } = run;
  try {
    await work();
  } catch (error) {
    if (!controller.signal.aborted) {
      const text = errorText(host, error);
      host.notify("error", text);
      if (run.resultId) failRun(run, text);
    }
  } finally {
    if (controller.signal.aborted) closeStoppedRun(run);
    if (run.resultId) host.aborts.release(run.resultId, controller);
    void keepRun(run);
  }
}

/**
 * Makes pictures, a film, a sound or texts from a node and a prompt. Its outcome stands on the canvas; it never
 * fails. An answer that comes at once is waited for, a long task only until its service has it.
 */
export async function generateFromNode(
  host: CanvasHost,
  nodeId: string,
  mode: GenerationMode,
  prompt: string,
  { services = generationServices, ...options }: RunOptions = {},
): Promise<void> {
  if (lacksPlanModels(host, mode) && !(await waitForPlanModels(host, nodeId, mode))) return;
  const source = findNode(host, nodeId);
  // All results of a run send their references alike, whatever is set meanwhile.
  const config = withReferenceImageSession(resolveNodeGenerationConfig(host.config(), source, mode));
  const plan = planExecution(host, config, { capability: mode, phase: "first", source });
  if (!plan) return;
  const isForItself = fillsItself(source, mode);
  if (isForItself && !prompt.trim()) return;
  if (isForItself && isFalMediaConfig(config)) {
    host.notify("error", errorText(host, new Error("fal_target_unsupported")));
    return;
  }

  const controller = host.aborts.register(nodeId, nodeId);
  const selection = host.getSelection().join();
  const run: Run = { host, services, source, config, plan, prompt, selection, controller, ...options };
  await settleRun(run, async () => {
    const payload = await readRequest(run, nodeId, mode);
    if (payload && !controller.signal.aborted) await (isForItself ? fillNodeItself : RESULTS[mode])(run, payload);
  });
  host.aborts.release(nodeId, controller);
}
