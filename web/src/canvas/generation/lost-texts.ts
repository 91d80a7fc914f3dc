import { mentionLabels, splitAtLabels } from "../../project/graph/mention-text.ts";
import type { ComposerReference } from "../../project/graph/references.ts";
import type { CanvasNode, ConnectedText, GenerationMode } from "../../types/canvas.ts";
import { resolveNodeGenerationConfig } from "../node-settings/node-config.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import { isRecord, type MentionSource, meantBy, mentionReferences } from "./mention-references.ts";
import { generationModeOf } from "./prompt-text.ts";
import { standsIn } from "./reference-list.ts";
import { relabelWritten } from "./relabel-mentions.ts";

type References = readonly ComposerReference[];

/** Earlier versions kept only the whole prompt, with the texts at its end. */
function textsAtEnd(typed: string, sent: string, references: References): ConnectedText[] {
  const isAdded = sent.startsWith(`${typed}\n\n`) && !references.some(({ kind }) => kind === "text");
  return isAdded ? [{ nodeId: "", label: "", text: sent.slice(typed.length).trim() }] : [];
}

/** Those that were deleted since, or weren't copied along. What the user has taken out himself isn't lost. */
function lostOf(texts: readonly ConnectedText[], { node, nodes }: MentionSource, references: References) {
  const connected = references.filter(({ kind }) => kind === "text");
  const isNew = ({ nodeId }: ComposerReference) => !texts.some((one) => one.nodeId === nodeId);
  // Another text in its place corrects an order that was refused.
  if (!node.metadata.content && connected.some(isNew)) return [];
  return texts.filter(
    ({ nodeId, text }) => !nodes.some(({ id }) => id === nodeId) && !connected.some((one) => one.text === text),
  );
}

/**
 * The prompt that made a node, with the words of texts that it was made with and that are lost: they come from nowhere
 * else. Undefined when there are none.
 */
export function promptWithLostTexts(source: MentionSource, references: References): string | undefined {
  const { composerContent, prompt, typedPrompt } = source.node.metadata;
  if (composerContent !== undefined || !typedPrompt || typedPrompt.sent !== prompt) return undefined;
  const typed = typedPrompt.text.trim();
  const texts = typedPrompt.texts ?? textsAtEnd(typed, prompt, references);
  const lost = lostOf(texts, source, references);
  if (lost.length === 0) return undefined;

  // Where the prompt calls one by its name, its words take that place.
  const words = lost.map(({ label, text }) => ({ nodeId: label, kind: "text", label: text, active: true }) as const);
  const named = texts.map((one) => [one.label, lost.includes(one) ? one.label : one.nodeId]);
  const meant = { ...meantBy(typed, source, references), ...Object.fromEntries(named) };
  const written = relabelWritten(meant, typed, [...references, ...words], isRecord(source, references));
  const labels = mentionLabels(texts.map(({ label }) => ({ label, active: true })));
  const pieces = splitAtLabels(typed, labels).flatMap(({ text, isLabel }) => (isLabel ? text : []));
  const others = lost.filter(({ label, text }) => !pieces.includes(label) && !standsIn(written, text));
  return [written, ...others.map(({ text }) => text)].join("\n\n").trim();
}

/** The prompt of a node that is started without its panel: the given one, unless it lacks texts. */
export function withLostTexts(
  host: CanvasHost,
  node: CanvasNode,
  prompt: string,
  mode: GenerationMode = generationModeOf(node.type),
): string {
  const config = resolveNodeGenerationConfig(host.config(), node, mode);
  const source = { node, mode, config, nodes: host.getNodes(), connections: host.getConnections() };
  return promptWithLostTexts(source, mentionReferences(source)) ?? prompt;
}
