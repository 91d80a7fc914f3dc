import { isFields } from "../lib/fields.ts";
import { isAtWork } from "../lib/script/node-picture.ts";
import { settleScriptOutputStatus } from "../lib/script/record.ts";
import { withoutRun } from "../project/model/without-run.ts";
import type { Canvas, CanvasNode, ImageItem, NodeMetadata, TextItem } from "../types/canvas.ts";
import type { ScriptRecord } from "../types/script.ts";

// Runs belong to the machine that began them: elsewhere nobody would ever end them.

const isScript = (value: unknown): value is ScriptRecord =>
  isFields(value) && isFields(value.output) && Array.isArray(value.output.shots);
const isWriting = ({ script }: NodeMetadata): boolean => isScript(script) && script.output.status === "generating";

function restingScript(script: ScriptRecord): ScriptRecord {
  if (script.output.shots.length > 0) return settleScriptOutputStatus(script);
  return { ...script, output: { ...script.output, status: "idle" } };
}

const hasRun = ({ metadata }: CanvasNode): boolean => {
  const { remoteTask, isSubmitting, images = [], texts = [] } = metadata;
  const items: Partial<ImageItem>[] = [...images, ...texts];
  return (
    metadata.status === "loading" ||
    isWriting(metadata) ||
    Boolean(remoteTask || isSubmitting || items.some((item) => item.status === "loading" || item.remoteTask))
  );
};

/** A node as if nobody were making anything for it. */
export function restingNode(node: CanvasNode): CanvasNode {
  if (!hasRun(node)) return node;
  const metadata = withoutRun(node.metadata);
  if (metadata.script && isWriting(metadata)) metadata.script = restingScript(metadata.script);
  return { ...node, metadata };
}

export const restingCanvas = (canvas: Canvas): Canvas => {
  const nodes = canvas.nodes.map(restingNode);
  return nodes.every((node, index) => node === canvas.nodes[index]) ? canvas : { ...canvas, nodes };
};

export const isWaiting = (node: CanvasNode): boolean => isAtWork(node) || isWriting(node.metadata);

const withWaiting = <T extends ImageItem | TextItem>(theirs: readonly T[] = [], mine: readonly T[] = []): T[] => {
  const waiting = mine.filter(({ status }) => status === "loading");
  return [...theirs.filter(({ id }) => waiting.every((item) => item.id !== id)), ...waiting];
};

/** A picture that has failed keeps the task by which it can be asked for once more. */
const withTasks = (theirs: readonly ImageItem[], mine: readonly ImageItem[]): ImageItem[] =>
  theirs.map((item) => {
    const { status, remoteTask } = mine.find(({ id }) => id === item.id) ?? {};
    return remoteTask && status === item.status ? { ...item, remoteTask } : item;
  });

/** The node as another machine has it, which goes on waiting for what is being made here. */
export function withRunOf(theirs: CanvasNode, mine: CanvasNode): CanvasNode {
  const { status, remoteTask, isSubmitting, images, texts, primaryImageId, primaryTextId, script } = mine.metadata;
  const waits = isWaiting(mine);
  // A task that has failed can be asked once more, as long as nothing else has come into its node.
  if (!hasRun(mine) || (!waits && theirs.metadata.status !== status)) return theirs;
  const metadata: NodeMetadata = { ...theirs.metadata, ...(remoteTask && { remoteTask }) };
  if (images && metadata.images) metadata.images = withTasks(metadata.images, images);
  if (waits) {
    Object.assign(metadata, status && { status }, isSubmitting && { isSubmitting });
    if (images) {
      metadata.images = withWaiting(metadata.images, images);
      metadata.primaryImageId ??= primaryImageId;
    }
    if (texts) {
      metadata.texts = withWaiting(metadata.texts, texts);
      metadata.primaryTextId ??= primaryTextId;
    }
    if (script && isWriting(mine.metadata) && isScript(metadata.script)) {
      metadata.script = { ...metadata.script, output: { ...metadata.script.output, status: "generating" } };
    }
  }
  return { ...theirs, metadata };
}
