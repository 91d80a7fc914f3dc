import { resolveAutodlWorkflow } from "../../generation/tasks/autodl-workflow.ts";
import { messageOf } from "../../lib/message-of.ts";
import { buildGenerationMetadata } from "../../project/model/node-metadata.ts";
import {
  failPicture,
  replacePicture,
  replaceText,
  settleNode,
  showFilm,
  showSound,
} from "../../project/model/node-results.ts";
import type { CanvasNode, GenerationMode, NodeMetadata } from "../../types/canvas.ts";
import { resolveNodeGenerationConfig } from "../node-settings/node-config.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import { maskPrompt, planExecution } from "./generate-node.ts";
import { makeFilm, makePicture, makeSound } from "./make-media.ts";
import { withPresentLabels } from "./mention-references.ts";
import { drawModels, referencedModels } from "./model-views.ts";
import { composeNodeRequest } from "./node-request.ts";
import { type Payload, preparePayload, tellLeftOut } from "./payload.ts";
import { lacksPlanModels, waitForPlanModels } from "./plan-models.ts";
import { promptOf, promptToRetry } from "./prompt-text.ts";
import { composeReferenceContext } from "./reference-context.ts";
import type { GenerationRequestContext } from "./reference-input.ts";
import { filmRecord } from "./results/films.ts";
import { runLongTasks } from "./results/long-tasks.ts";
import { isFilled } from "./results/settle.ts";
import { soundRecord } from "./results/sounds.ts";
import { errorText, findNode, isBegun, keepRun, type Run, type RunOptions, updateNode } from "./run.ts";
import { generationServices } from "./services.ts";
import { storedEditReferences } from "./stored-references.ts";
import { writeText } from "./write-text.ts";

/** What is made once more: a node, or one of its pictures. */
interface Retry extends Run {
  node: CanvasNode;
  source: CanvasNode;
  mode: GenerationMode;
  itemId: string | undefined;
  isWholeNode: boolean;
  /** The prompt as it stands now. Without one, the picture is made as the node remembers it. */
  wording: string | undefined;
  /** It is made of what the node remembers, and not of what is connected now. */
  keepsReferences: boolean;
}

const modeOf = ({ type }: CanvasNode): GenerationMode =>
  type === "text" || type === "video" || type === "audio" ? type : "image";

/** The configuration node that a line leads from straight to this one: it may have been corrected meanwhile. */
function configurationOf(host: CanvasHost, nodeId: string): CanvasNode | undefined {
  const sources = host.getConnections().filter(({ toNodeId }) => toNodeId === nodeId);
  return host
    .getNodes()
    .find(({ id, type }) => type === "config" && sources.some(({ fromNodeId }) => fromNodeId === id));
}

const isRecorded = (node: CanvasNode): boolean =>
  modeOf(node) === "image" && node.metadata.generationType !== undefined;

/** Made from another node, or as a local edit: its panel doesn't show all that it was made of. */
const isFromElsewhere = (node: CanvasNode): boolean =>
  isRecorded(node) && (!node.metadata.typedPrompt || node.metadata.mask !== undefined);

/** What the panel of a recorded picture says, where that is to go out: a refused one needs other words or references. */
function panelPrompt(host: CanvasHost, node: CanvasNode): string | undefined {
  const { content, composerContent, prompt, typedPrompt } = node.metadata;
  if (!content) {
    if (!isFromElsewhere(node)) return promptToRetry(node);
    return typedPrompt && typedPrompt.sent !== prompt ? prompt : undefined;
  }
  if (!composerContent?.trim()) return undefined;
  // It told how to change a picture of the stack, and was sent for that.
  const wasSent = host
    .getConnections()
    .some(
      (line) =>
        line.fromNodeId === node.id && findNode(host, line.toNodeId)?.metadata.prompt?.includes(composerContent),
    );
  return wasSent ? undefined : composerContent;
}

function wordingOf(host: CanvasHost, node: CanvasNode, source: CanvasNode): string | undefined {
  if (source !== node) return promptOf(source.metadata) || node.metadata.prompt || "";
  return isRecorded(node) ? panelPrompt(host, node) : promptToRetry(node);
}

/** Pictures that a node holds already aren't what another one for it is made of. */
const emptied = (node: CanvasNode): CanvasNode => ({
  ...node,
  metadata: { ...node.metadata, content: undefined, images: undefined, storageKey: undefined, assetRef: undefined },
});

async function findContext(retry: Retry): Promise<GenerationRequestContext | undefined> {
  const { host, services, node, source, mode, config, wording, keepsReferences } = retry;
  const { resolveAsset } = services;
  if (!keepsReferences) await drawModels(host, referencedModels(host, [source.id]));
  const asked = emptied(source);
  const nodes = host.getNodes().map((one) => (one.id === source.id ? asked : one));
  const connections = host.getConnections();
  const prompt =
    wording === undefined
      ? (node.metadata.prompt ?? "")
      : withPresentLabels(wording, { node: asked, mode, config, nodes, connections });
  if (!keepsReferences) {
    return composeNodeRequest({ nodeId: source.id, mode, prompt, config, nodes, connections, resolveAsset });
  }
  const sourceImages = await storedEditReferences(node.metadata);
  // Library pictures that the prompt speaks of by now are added, what is connected is among the references already.
  return sourceImages && composeReferenceContext(node.id, nodes, [], prompt, { sourceImages, resolveAsset });
}

function fail({ host, node, itemId }: Retry, text: string): void {
  host.notify("error", text);
  updateNode(host, node.id, (now) => settleNode(itemId ? failPicture(now, itemId, text) : now, text));
}

async function readRequest(retry: Retry): Promise<Payload | undefined> {
  const { host, node, mode, config, controller, wording } = retry;
  const context = await findContext(retry);
  if (!context) {
    fail(retry, host.t("canvas.projectPage.referenceMissing"));
    return undefined;
  }
  const workflow = mode === "video" ? resolveAutodlWorkflow(config) : undefined;
  // Pictures and films may be made of references alone, the first time and again.
  const isOfReferences = (mode === "image" || mode === "video") && context.referenceImages.length > 0;
  if (!context.prompt.trim() && !isOfReferences && (!workflow || workflow.prompt)) {
    host.notify("warning", host.t("canvas.projectPage.retryPromptMissing"));
    return undefined;
  }
  const { mask } = node.metadata;
  const asked = mask && wording !== undefined ? { ...context, prompt: maskPrompt(host, context.prompt) } : context;
  return preparePayload(asked, { config, mode, mask, providerOptions: optionsOf(retry), signal: controller.signal });
}

/** The parameters for the model stand where the other settings come from. */
const optionsOf = ({ source }: Retry) => source.metadata.providerOptions;

/** What the node remembers of how it is made now. */
function recordOf(retry: Retry, payload: Payload): NodeMetadata {
  const { mode, config, node, source, wording, keepsReferences } = retry;
  const { prompt, context } = payload;
  const providerOptions = optionsOf(retry);
  const typedPrompt = source === node && wording !== undefined ? { text: wording, sent: prompt } : undefined;
  switch (mode) {
    case "image": {
      // The others of the stack were made as the node remembers it.
      if (wording === undefined || node.metadata.content) return {};
      const type = context.referenceImages.length > 0 ? "edit" : "generation";
      const { count, mask, references } = node.metadata;
      const made = buildGenerationMetadata(type, config, Number(count) || 1, context.referenceImages);
      return { ...made, ...(keepsReferences && { references }), mask, prompt, typedPrompt, providerOptions };
    }
    case "video":
      return { ...filmRecord(retry, payload), typedPrompt, providerOptions };
    case "audio":
      return { ...soundRecord(retry, payload), typedPrompt };
    case "text":
      return { prompt, typedPrompt };
  }
}

/** How the result was made. What the user has chosen or written since then is for the next one, and stays. */
const withRecord = (now: NodeMetadata, before: NodeMetadata, record: NodeMetadata): NodeMetadata => {
  const fields = Object.keys(record) as (keyof NodeMetadata)[];
  const left = fields.filter((field) => now[field] === before[field]);
  return { ...now, ...Object.fromEntries(left.map((field) => [field, record[field]])) };
};

/** Shows that the node, or its picture, is being made again. */
const markWaiting = ({ host, node, itemId, plan }: Retry, record: NodeMetadata): void =>
  updateNode(host, node.id, (now) => ({
    ...now,
    metadata: {
      ...now.metadata,
      // A long task brings its result by itself. What the node still shows was made as it says.
      ...(plan.mode === "remote_task" && !now.metadata.content && record),
      status: "loading",
      errorDetails: undefined,
      remoteTask: undefined,
      isSubmitting: plan.mode === "remote_task" || undefined,
      ...(now.metadata.images && {
        images: now.metadata.images.map((item) =>
          item.id === itemId ? { ...item, status: "loading", errorDetails: undefined, remoteTask: undefined } : item,
        ),
      }),
    },
  }));

async function makeAgain(retry: Retry, payload: Payload): Promise<(node: CanvasNode) => CanvasNode> {
  const { host, node, mode, isWholeNode } = retry;
  switch (mode) {
    case "image": {
      const stored = await makePicture(retry, payload, node.id);
      return (now) => replacePicture(now, retry.itemId ?? node.id, stored, isWholeNode);
    }
    case "video": {
      const stored = await makeFilm(retry, payload, node.id);
      return (now) => (isFilled(now) ? now : showFilm(now, stored));
    }
    case "audio": {
      const stored = await makeSound(retry, payload, node.id);
      return (now) => (isFilled(now) ? now : showSound(now, stored));
    }
    case "text": {
      // A text that stands there already stays until there is a new one.
      const show = (text: string) => updateNode(host, node.id, (now) => replaceText(now, text));
      const hasText = Boolean(node.metadata.content);
      const content = await writeText(retry, payload, hasText ? () => {} : show).catch((error: unknown) => {
        // Half a text would pass for a whole one.
        if (!hasText && !retry.controller.signal.aborted) show("");
        throw error;
      });
      return (now) => settleNode(replaceText(now, content));
    }
  }
}

/** Goes on with a long task that has left something to go on with. */
export async function isRecovered(
  { host, services }: Pick<Run, "host" | "services">,
  node: CanvasNode,
  itemId: string | undefined,
): Promise<boolean> {
  try {
    return await services.retryNodeRemoteTask(node, host, itemId);
  } catch (error) {
    host.notify("error", messageOf(error) || host.t("canvas.remoteTask.retryUnavailable"));
    return true;
  }
}

/**
 * Whether a run that has begun makes the place anew, just after "Generate": what is made for it now would have none. A
 * run that has its pictures on the canvas leaves alone those that were refused.
 */
function isTakenOver(host: CanvasHost, { id, metadata }: CanvasNode, itemId: string | undefined): boolean {
  const { content, status, images = [] } = metadata;
  if (content || !isBegun(host, id)) return false;
  return status !== "loading" || images.find((item) => item.id === itemId)?.status !== "error";
}

/**
 * Makes a failed node, or one of its pictures, once more in its place. A result that waits at its service is fetched
 * instead of being paid again. Nothing that the node held before is lost when this fails too.
 */
export async function retryNodeGeneration(
  host: CanvasHost,
  nodeId: string,
  itemId?: string,
  { services = generationServices, onPlaced, onStarted }: RunOptions = {},
): Promise<void> {
  const failed = findNode(host, nodeId);
  if (!failed || (await isRecovered({ host, services }, failed, itemId))) return;
  const mode = modeOf(failed);
  if (lacksPlanModels(host, mode) && !(await waitForPlanModels(host, nodeId, mode))) return;
  const node = findNode(host, nodeId);
  if (!node) return;

  const { primaryImageId, images, mask, typedPrompt } = node.metadata;
  // A local edit belongs to the picture that it changes, and what was typed in the node's own panel to the node.
  const source = (!mask && !typedPrompt && configurationOf(host, nodeId)) || node;
  const wording = wordingOf(host, node, source);
  const keepsReferences = wording === undefined || (source === node && isFromElsewhere(node));
  const settings = resolveNodeGenerationConfig(host.config(), source, mode);
  const config = { ...settings, count: "1" };
  const plan = planExecution(host, config, { capability: mode, phase: "retry", source });
  if (!plan) return;

  const item = mode === "image" ? (itemId ?? primaryImageId ?? images?.[0]?.id) : undefined;
  // Each picture is retried by itself: one doesn't replace the other.
  const place = item ?? nodeId;
  // Pressed twice, it would order another one, and hide the first.
  if (isBegun(host, place) || isTakenOver(host, node, item)) return;
  const controller = host.aborts.register(place, nodeId);
  const retry: Retry = {
    host,
    services,
    node,
    source,
    mode,
    config,
    plan,
    controller,
    onStarted,
    wording,
    keepsReferences,
    itemId: item,
    isWholeNode: itemId === undefined,
    prompt: "",
    selection: "",
    resultId: nodeId,
  };
  try {
    const payload = await readRequest(retry);
    // While the references were read the node may have gone, from another machine too: its result would have no place.
    if (!payload || controller.signal.aborted || !findNode(host, nodeId)) return;
    const record = recordOf(retry, payload);
    markWaiting(retry, record);
    onPlaced?.(nodeId);
    if (mode === "video") tellLeftOut(retry, payload);
    if (plan.mode === "remote_task" && mode !== "text") {
      await runLongTasks(retry, payload, { capability: mode, nodeId, itemIds: item ? [item] : undefined });
      return;
    }
    onStarted?.({ nodeId, taskIds: [] });
    const show = await makeAgain(retry, payload);
    updateNode(host, nodeId, (now) => show({ ...now, metadata: withRecord(now.metadata, node.metadata, record) }));
  } catch (error) {
    if (!controller.signal.aborted) fail(retry, errorText(host, error));
  } finally {
    host.aborts.release(place, controller);
    void keepRun(retry);
  }
}
