import { resolveChannelForModel } from "../../generation/config/model-config.ts";
import { parseModelRef } from "../../generation/config/model-refs.ts";
import type { AgentCanvasNode } from "../../lib/desktop/agent-canvas.ts";
import { getFalProfile } from "../../lib/models/fal/profiles.ts";
import { checkOptions } from "../../lib/models/fal/provider-options.ts";
import { referenceKindOf } from "../../project/graph/references.ts";
import { isOwnNodeType, knownNode } from "../../project/model/node-fields.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { CanvasNode, ImageItem, NodeField, NodeMetadata } from "../../types/canvas.ts";

/** The four views of a model. */
const MODEL_VIEWS = 4;
const INLINE_DATA = /^data:[\w.+/-]+[;,]/;
/** Leads nowhere outside of this page. */
const PAGE_ADDRESS = /^blob:https?:\S+$/;

/** They say how a result was typed, sent and shown. */
const FOR_PANELS: readonly string[] = [
  "typedPrompt",
  "mentions",
  "references",
  "generationType",
  "mask",
  "freeResize",
  "isSubmitting",
] satisfies NodeField[];

/** The user's second one is the second that he sees: the one that the node shows comes first. */
const asSeen = <T extends { id: string }>(items: readonly T[], shownId: string | undefined): T[] =>
  items.toSorted((a, b) => Number(b.id === shownId) - Number(a.id === shownId));

/** What the agent can use of a node: each picture is read, and paid, with every look at the canvas. */
function usefulMetadata({ type, metadata }: CanvasNode): NodeMetadata {
  if (!isOwnNodeType(type)) return metadata;
  const { status, images, primaryImageId, texts, primaryTextId, ...rest } = metadata;
  /** Its node tells the same of it. */
  const isAlone = (items: readonly Pick<ImageItem, "status">[]) =>
    status === "success" && items.length === 1 && items[0]?.status === "success";
  return {
    ...Object.fromEntries(Object.entries(rest).filter(([field]) => !FOR_PANELS.includes(field))),
    status,
    ...(images && !isAlone(images) && { images: asSeen(images, primaryImageId), primaryImageId }),
    ...(texts && !isAlone(texts) && { texts: asSeen(texts, primaryTextId), primaryTextId }),
  };
}

/** Without media as texts: one picture would fill a conversation. What kind it was stays. Plug-ins may keep functions. */
function withoutInlineData(value: unknown): unknown {
  if (typeof value === "function" || typeof value === "symbol") return undefined;
  if (typeof value === "string" && PAGE_ADDRESS.test(value)) return undefined;
  if (typeof value === "string") return INLINE_DATA.exec(value)?.[0] ?? value;
  if (typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) return value.map(withoutInlineData);
  return Object.fromEntries(Object.entries(value).map(([field, held]) => [field, withoutInlineData(held)]));
}

/** Which parameters the node's endpoint takes, when it is one whose parameters are known. */
function contractOf({ metadata: { model = "", providerOptions } }: CanvasNode, config: AiConfig) {
  const ref = parseModelRef(model);
  const channel = ref && resolveChannelForModel(config, model);
  if (channel?.id !== ref?.channelId || channel?.provider !== "fal") return undefined;
  try {
    checkOptions(providerOptions);
  } catch {
    return undefined;
  }
  const stored = providerOptions?.models[model];
  const isOther =
    stored && (stored.provider !== "fal" || stored.profileId !== ref?.model || stored.profileVersion !== 1);
  const profile = isOther ? undefined : getFalProfile(ref?.model ?? "", 1);
  if (!profile) return undefined;
  const { endpointId, id: profileId, version: profileVersion, fields, media } = profile;
  return { endpointId, profileId, profileVersion, fields, media };
}

function wholeNodeOf(node: CanvasNode, config: AiConfig): AgentCanvasNode {
  const { generationContract: _, ...own } = node as AgentCanvasNode;
  const referenceKind = referenceKindOf(node);
  const generationContract = contractOf(knownNode(node), config);
  return {
    ...(withoutInlineData({ ...own, metadata: usefulMetadata(own) }) as CanvasNode),
    ...(referenceKind && { referenceKind }),
    ...(node.type === "3d" && { referenceCount: MODEL_VIEWS }),
    ...(generationContract && { generationContract }),
  };
}

/**
 * A node as the agent sees it. One that can't be read, as with metadata of a plug-in's own, is there without them: for
 * the sake of a single node the agent would see no canvas at all.
 */
export function agentNodeOf(node: CanvasNode, config: AiConfig): AgentCanvasNode {
  try {
    return wholeNodeOf(node, config);
  } catch (error) {
    console.error("[agent]", node.id, error);
    const { id, type, title, position, width, height } = node;
    return { id, type, title, position, width, height, metadata: {} };
  }
}
