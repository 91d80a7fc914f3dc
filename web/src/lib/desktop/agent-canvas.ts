import type { CanvasNode, CanvasSnapshot, Connection, GenerationMode, Viewport } from "../../types/canvas.ts";
import type { ScriptEntity, ScriptShot } from "../../types/script.ts";
import type { EntityWords } from "../script/entities.ts";
import type { AgentFileDescriptor } from "./agent.ts";

// What the agent in the host and the canvas in the page tell each other.

/** A node as the agent sees it. Pictures as data addresses are left out: one of them fills a conversation. */
export interface AgentCanvasNode extends CanvasNode {
  /** What it gives as a reference. */
  referenceKind?: string;
  /** How many references it gives, when it isn't one. */
  referenceCount?: number;
  generationContract?: unknown;
}
export interface AgentCanvasSnapshot extends CanvasSnapshot {
  nodes: AgentCanvasNode[];
}

/** What changed in a list of records. */
export interface RecordChanges<Item> {
  /** New and changed ones, whole. */
  changed: Item[];
  /** All ids in their order; absent when none came, went or moved. */
  ids?: string[];
}
/** What changed on a canvas since the host was told of it last. */
export interface AgentCanvasChange
  extends Partial<Pick<CanvasSnapshot, "title" | "selectedNodeIds" | "viewport" | "viewportSize">> {
  /** Forgets what the host was told before. Each canvas begins with such a change. */
  isNew?: true;
  nodes?: RecordChanges<AgentCanvasNode>;
  connections?: RecordChanges<Connection>;
  /**
   * The rest follows, and nothing of it counts before that: packing many nodes at once would hold the page. Ids come with
   * the last piece.
   */
  isUnfinished?: true;
}

/** What a key frame of a script is made with. */
export interface StoryboardSettings {
  metadata: Record<string, unknown>;
  managedImageModel?: string;
}

interface NodePatch {
  title?: string;
  position?: { x: number; y: number };
  width?: number;
  height?: number;
  [field: string]: unknown;
}
/**
 * The operations that the agent's own tools send. A model can send lists of any shape, so the page reads each field
 * for itself, and answers every entry with a receipt.
 */
export type AgentCanvasOp =
  | {
      type: "add_node";
      nodeType: string;
      id?: string;
      title?: string;
      position?: { x: number; y: number };
      /** Without a position it finds a place beside these. */
      anchorNodeIds?: string[];
      width?: number;
      height?: number;
      metadata?: Record<string, unknown>;
    }
  | {
      type: "add_text_nodes";
      items: { text: string; title?: string; width?: number; height?: number }[];
      direction?: "row" | "column";
      gap?: number;
    }
  | { type: "update_node"; id: string; patch?: NodePatch; metadata?: Record<string, unknown> }
  | { type: "delete_node"; ids: string[] }
  | { type: "connect_nodes"; fromNodeId: string; toNodeId: string }
  | { type: "select_nodes"; ids: string[] }
  | { type: "set_viewport"; viewport: Viewport }
  | {
      type: "set_3d_camera";
      nodeId: string;
      camera: { azimuth: number; elevation: number; distanceRatio: number };
    }
  /** The receipt comes when the run has begun, and names the node that the result comes into: a node with content keeps it. */
  | { type: "run_generation"; nodeId: string; mode?: GenerationMode; prompt?: string; force?: boolean }
  | {
      type: "script_set_instruction";
      nodeId: string;
      instruction: string;
      globalStyle?: string;
      template?: Record<string, unknown>;
    }
  | { type: "script_upsert_shot"; nodeId: string; shot: ScriptShot }
  | { type: "script_delete_shot"; nodeId: string; shotId: string }
  | { type: "script_replace_shots"; nodeId: string; shots: ScriptShot[] }
  | { type: "script_reorder_shots"; nodeId: string; shotIds: string[] }
  | { type: "script_bind_entity"; nodeId: string; entityId: string }
  /** Without `refs` it keeps its reference pictures. Words that the agent hasn't `read` are not written over. */
  | {
      type: "script_entity_upsert";
      entity: Pick<ScriptEntity, "id" | "name" | "group"> & Partial<ScriptEntity>;
      read?: EntityWords;
    }
  | { type: "script_assign_entity_ref"; entityId: string; refId: string; nodeId: string }
  /** Without ids the page looks for the names. */
  | { type: "script_resolve_shot_refs"; nodeId: string; shotId: string; names: string[]; entityIds?: string[] }
  /** The receipt comes when the key frame's node stands on the canvas, and names it. */
  | { type: "script_generate_storyboard"; nodeId: string; shotId: string; settings: StoryboardSettings };

/** The payload of an "ops" envelope. Answered with one receipt for each entry, by its place in this list. */
export interface AgentOpsRequest {
  type: "ops";
  ops: unknown[];
  requestId: string;
}

/** The payload of an "attachment_import" envelope: a file that gets a node of its own. Its content is asked for. */
export interface AgentAttachmentImport {
  type: "attachment_import";
  attachment: AgentFileDescriptor;
}
