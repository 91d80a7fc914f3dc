import { flag, isFields, isText, number, oneOf, type Reader, text } from "../../lib/fields.ts";
import { isPose } from "../../lib/model3d-pose.ts";
import { readAssetRef } from "../../lib/script/read-record.ts";
import {
  type CanvasNode,
  CanvasNodeType,
  type NodeField,
  type NodeMetadata,
  type ProviderOptions,
} from "../../types/canvas.ts";
import { SCRIPT_NODE_TYPE, type ScriptRecord } from "../../types/script.ts";
import { readPictures, readRemoteTask, readTexts } from "./item-lists.ts";
import { type FieldReaders, knownList, knownRecord, mapOfReaders, withKnownFields } from "./known-fields.ts";

/** A setting. Models write lengths as numbers and switches as such, and generations make texts of them. */
const setting: Reader<string> = (value) =>
  Number.isFinite(value) || typeof value === "boolean" ? String(value) : text(value);
const count: Reader<string | number> = (value) => text(value) ?? number(value);
/** A part of it would name other references than were sent. */
const textList: Reader<string[]> = (value) => (Array.isArray(value) && value.every(isText) ? value : undefined);
const textMap: Reader<Record<string, string>> = (value) =>
  isFields(value) && Object.values(value).every(isText) ? (value as Record<string, string>) : undefined;
/** Has a reader of its own, which is asked wherever it is used. */
const script: Reader<ScriptRecord> = (value) => (isFields(value) ? (value as unknown as ScriptRecord) : undefined);
const providerOptions: Reader<ProviderOptions> = (value) =>
  isFields(value) && isFields(value.models) ? (value as unknown as ProviderOptions) : undefined;

/** What nodes of all types have in the same way, those of plug-ins too. */
const SHARED = { images: readPictures, texts: readTexts, assetRef: readAssetRef };

const NAMED: FieldReaders<Pick<NodeMetadata, NodeField>> = {
  ...SHARED,
  content: text,
  storageKey: text,
  status: oneOf("idle", "loading", "success", "error"),
  errorDetails: text,
  naturalWidth: number,
  naturalHeight: number,
  bytes: number,
  mimeType: text,
  durationMs: number,
  fileName: text,
  fontSize: number,
  freeResize: flag,
  groupId: text,

  prompt: text,
  typedPrompt: knownRecord({ text, sent: text }, "text", "sent"),
  mentions: knownRecord({ text, nodes: textMap }, "text", "nodes"),
  composerContent: text,
  generationMode: oneOf("image", "text", "video", "audio"),
  generationType: oneOf("generation", "edit"),
  model: text,
  size: setting,
  quality: setting,
  background: text,
  count,
  references: textList,
  mask: knownRecord({ assetRef: readAssetRef }, "assetRef"),
  seconds: setting,
  vquality: setting,
  generateAudio: setting,
  watermark: setting,
  audioVoice: setting,
  audioFormat: setting,
  audioSpeed: setting,
  audioInstructions: setting,
  reasoningEffort: setting,
  textCount: count,
  providerOptions,

  primaryImageId: text,
  primaryTextId: text,
  isSubmitting: flag,
  remoteTask: readRemoteTask,
  script,
};

const stored = { storageKey: text, assetRef: readAssetRef };
/** Everything that the program reads of its own nodes. */
export const NODE_FIELDS = mapOfReaders({
  ...NAMED,
  model3d: knownRecord({
    ...stored,
    name: text,
    content: text,
    mimeType: text,
    bytes: number,
    camera: (value) => (isPose(value) ? value : undefined),
    views: knownList(knownRecord({ ...stored, id: text }, "id")),
    snapshot: knownRecord({ storageKey: text }),
    drawnFrom: (value) => (isFields(value) ? value : undefined),
  }),
  reference3dViews: textMap,
});
const SHARED_FIELDS = mapOfReaders(SHARED);

const OWN_TYPES: ReadonlySet<string> = new Set([...Object.values(CanvasNodeType), SCRIPT_NODE_TYPE, "3d"]);
export const isOwnNodeType = (type: string): boolean => OWN_TYPES.has(type);

/**
 * Metadata in which everybody finds what he expects, whoever wrote them; whole ones stay the same value. Each field with
 * something that had to be left out is told.
 */
export const readNodeMetadata = (
  type: string,
  metadata: NodeMetadata,
  spoil: (field: string) => void = () => {},
): NodeMetadata => withKnownFields(metadata, isOwnNodeType(type) ? NODE_FIELDS : SHARED_FIELDS, spoil);

const known = new WeakMap<CanvasNode, CanvasNode>();

/**
 * A node for whoever reads it in the program's sense. Plug-ins may keep anything in fields of the same names, and find it
 * there as they left it.
 */
export function knownNode(node: CanvasNode): CanvasNode {
  if (isOwnNodeType(node.type)) return node;
  const found = known.get(node);
  if (found) return found;
  const metadata = withKnownFields(node.metadata, NODE_FIELDS, () => {});
  const read = metadata === node.metadata ? node : { ...node, metadata };
  known.set(node, read);
  return read;
}
