import type { ProviderOptions } from "../lib/models/fal/provider-options.ts";
import type { AssetRef } from "./media.ts";
import type { NodeRemoteTaskSummary, RemoteMediaTaskStatus } from "./remote-task.ts";
import type { ScriptRecord } from "./script.ts";

export type { ProviderOptions };

/** The node types that are always there; any other type comes from the node-type registry. */
export const CanvasNodeType = {
  Image: "image",
  Text: "text",
  Config: "config",
  Video: "video",
  Audio: "audio",
  File: "file",
  Group: "group",
} as const;
export type CanvasNodeType = (typeof CanvasNodeType)[keyof typeof CanvasNodeType];

export interface Point {
  x: number;
  y: number;
}
export interface Size {
  width: number;
  height: number;
}
export interface Rect extends Point, Size {}

/** x and y: where the world's origin stands on the screen; k: the zoom, kept within 0.05 and 5. */
export interface Viewport extends Point {
  k: number;
}
export const MIN_ZOOM = 0.05;
export const MAX_ZOOM = 5;

export type NodeStatus = "idle" | "loading" | "success" | "error";
export type GenerationMode = "image" | "text" | "video" | "audio";
export type BackgroundMode = "lines" | "dots" | "blank";

/** One picture of an image node that holds several. */
export interface ImageItem {
  id: string;
  status: "loading" | "success" | "error";
  content: string;
  storageKey?: string;
  assetRef?: AssetRef;
  naturalWidth: number;
  naturalHeight: number;
  bytes: number;
  mimeType: string;
  errorDetails?: string;
  remoteTask?: NodeRemoteTaskSummary;
}

/** One text of a text node that holds several. */
export interface TextItem {
  id: string;
  status: "loading" | "success" | "error";
  content: string;
  errorDetails?: string;
}

/**
 * What a node knows beyond its frame. The record is open: each kind of node uses its own fields,
 * and fields that nobody here knows are kept as they are.
 */
export interface NodeMetadata {
  /** A displayable address, or the text of a text node. */
  content?: string;
  storageKey?: string;
  assetRef?: AssetRef;
  status?: NodeStatus;
  errorDetails?: string;
  naturalWidth?: number;
  naturalHeight?: number;
  bytes?: number;
  mimeType?: string;
  durationMs?: number;
  fileName?: string;
  fontSize?: number;
  freeResize?: boolean;
  groupId?: string;

  prompt?: string;
  /** What the user typed for a prompt that went out with connected texts and names of assets, while that one stands. */
  typedPrompt?: { text: string; sent: string };
  /** The nodes behind the labels in the prompt as the panel wrote it: others may come and go while it is closed. */
  mentions?: { text: string; nodes: Record<string, string> };
  /** What the prompt panel edits on a node that already has content, and what a configuration node composes. */
  composerContent?: string;
  generationMode?: GenerationMode;
  generationType?: "generation" | "edit";
  model?: string;
  size?: string;
  quality?: string;
  background?: string;
  count?: string | number;
  references?: string[];
  /** Which part of its first reference a picture was to change: white and transparent, as large as that. */
  mask?: { assetRef: AssetRef };
  seconds?: string;
  vquality?: string;
  generateAudio?: string;
  watermark?: string;
  audioVoice?: string;
  audioFormat?: string;
  audioSpeed?: string;
  audioInstructions?: string;
  reasoningEffort?: string;
  textCount?: string | number;
  providerOptions?: ProviderOptions;

  images?: ImageItem[];
  primaryImageId?: string;
  texts?: TextItem[];
  primaryTextId?: string;
  /** A service is about to get a long task for this node: nothing of it is recorded yet. */
  isSubmitting?: boolean;
  remoteTask?: NodeRemoteTaskSummary;
  script?: ScriptRecord;

  [field: string]: unknown;
}

/** The fields that are named above: `keyof NodeMetadata` takes any text, since the record is open. */
export type NodeField = keyof { [Field in keyof NodeMetadata as string extends Field ? never : Field]: unknown };

export interface CanvasNode {
  id: string;
  type: string;
  title: string;
  position: Point;
  width: number;
  height: number;
  metadata: NodeMetadata;
}

export interface Connection {
  id: string;
  fromNodeId: string;
  toNodeId: string;
  /** Tells only where a node came from; it carries no input. */
  lineage?: boolean;
}

export interface Canvas {
  id: string;
  title: string;
  createdAt: string;
  updatedAt: string;
  nodes: CanvasNode[];
  connections: Connection[];
  chatSessions: unknown[];
  activeChatId: string | null;
  backgroundMode: BackgroundMode;
  showImageInfo: boolean;
  viewport: Viewport;
  /** What this canvas was made from, newest first: by that, machines know whose version is the later one. */
  versions?: string[];
}

export interface Project {
  id: string;
  title: string;
  category: string;
  icon: string;
  color: string;
  createdAt: string;
  updatedAt: string;
  canvases: Canvas[];
  /** The project's folder on disk, once the host has made it. */
  workspacePath?: string;
  /** The same as a canvas's, for the project's own fields. */
  versions?: string[];
  /** By their ids, the `versions` of canvases that the user has deleted, so that they don't come back from elsewhere. */
  deletedCanvases?: Record<string, string[]>;
}

/** What the agent sees of an open canvas, and what lists of operations are applied to. */
export interface CanvasSnapshot {
  projectId: string;
  canvasId: string;
  title: string;
  nodes: CanvasNode[];
  connections: Connection[];
  selectedNodeIds: string[];
  viewport: Viewport;
  viewportSize: Size;
}

/** The answer to one canvas operation. */
export interface CanvasOpReceipt {
  opIndex: number;
  opType: string;
  status: "applied" | "skipped" | "invalid";
  reason?: string;
  nodeIds?: string[];
  taskId?: string;
  taskStatus?: RemoteMediaTaskStatus;
  /** What the user was told of an applied one, such as what its run leaves out. */
  notice?: string;
}

/** What a node lends to others. */
export type NodeResource = { kind: "image" | "video" | "audio"; url: string } | { kind: "text"; text: string };
