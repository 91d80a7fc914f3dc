import { createStore } from "zustand/vanilla";
import type { ConnectionHandle } from "../../project/graph/connections.ts";
import type { BackgroundMode, CanvasNode, Connection, Point, Rect } from "../../types/canvas.ts";
import { compareNodes, type NodeChanges } from "./node-changes.ts";

/** What the canvas keeps, and what undo brings back. The viewport belongs to the camera. */
export interface CanvasContent {
  nodes: readonly CanvasNode[];
  connections: readonly Connection[];
  chatSessions: readonly unknown[];
  activeChatId: string | null;
  backgroundMode: BackgroundMode;
  showImageInfo: boolean;
}
export const CONTENT_FIELDS = [
  "nodes",
  "connections",
  "chatSessions",
  "activeChatId",
  "backgroundMode",
  "showImageInfo",
] as const satisfies readonly (keyof CanvasContent)[];

export type CanvasTool = "pan" | "select";
export type CanvasContextMenu = Point &
  ({ type: "node" | "group"; nodeId: string } | { type: "connection"; connectionId: string });

/** The one dialog or editor that stands over the canvas. */
export interface CanvasEditor {
  kind:
    | "info"
    | "preview"
    | "crop"
    | "mask"
    | "split"
    | "upscale"
    | "super-resolution"
    | "angle"
    | "preview-3d"
    | "script-studio";
  nodeId: string;
  itemId?: string;
}

/** What the user is doing with the open canvas. None of it is kept or undone. */
export interface CanvasInteraction {
  tool: CanvasTool;
  selectedNodeIds: ReadonlySet<string>;
  selectedConnectionId: string | null;
  hoveredNodeId: string | null;
  /** The node whose panel is open. */
  dialogNodeId: string | null;
  /** The node whose panel begins with the caret in it: it was just added, or has chosen its references. */
  freshNodeId: string | null;
  /** How much of its prompt stands before the caret then; all of it without a number. */
  freshCaret: number | null;
  /** The text node in which the user writes. */
  editedTextId: string | null;
  connecting: ConnectionHandle | null;
  connectionTargetId: string | null;
  /** Where a connection being drawn ends while it has no target. */
  pointerWorld: Point;
  /** The menu of a connection that was dropped on empty canvas, at that point of the world. */
  connectionMenu: { handle: ConnectionHandle; position: Point } | null;
  boxSelection: Rect | null;
  contextMenu: CanvasContextMenu | null;
  createMenuPosition: Point | null;
  /** How many times the user has brought files that aren't there yet. */
  filesComing: number;
  minimapOpen: boolean;
  expandedBatchNodeIds: ReadonlySet<string>;
  draggingNode: boolean;
  resizingNode: boolean;
  groupDropTargetId: string | null;
  /** The node that is choosing its references on the canvas. */
  referenceTargetId: string | null;
  imageSettingsOpen: boolean;
  editor: CanvasEditor | null;
}

export type CanvasState = CanvasContent & CanvasInteraction;

/**
 * "user" changes are undone; "system" changes (results, renewed addresses) belong to every step;
 * "restore" is undo and redo at work.
 */
export type ChangeOrigin = "user" | "system" | "restore";
export interface ContentChange {
  before: CanvasContent;
  after: CanvasContent;
  nodes: NodeChanges;
  origin: ChangeOrigin;
  /** Only addresses of this session changed: nothing to keep. */
  transient: boolean;
  /** The text field whose letters these are. */
  typedInto?: string;
}

type Update<T> = Partial<T> | ((state: CanvasState) => Partial<T>);

export interface Board {
  /** Always the newest state, in any handler and after any wait. */
  getState(): CanvasState;
  subscribe(listener: (state: CanvasState, previous: CanvasState) => void): () => void;
  node(id: string | null | undefined): CanvasNode | undefined;
  /** Changes the interaction. */
  set(update: Update<CanvasInteraction>): void;
  /** Something the user did: it becomes, or joins, a step of undo. All letters typed into one field are one step. */
  edit(update: Update<CanvasContent>, options?: { typedInto?: string }): void;
  /** Something that happened by itself: no step of undo, and no undo takes it away. */
  settle(update: Update<CanvasContent>, options?: { transient?: boolean }): void;
  restore(content: CanvasContent): void;
  onContent(listener: (change: ContentChange) => void): () => void;
}

const NOTHING: ReadonlySet<string> = new Set();
const INTERACTION: CanvasInteraction = {
  tool: "pan",
  selectedNodeIds: NOTHING,
  selectedConnectionId: null,
  hoveredNodeId: null,
  dialogNodeId: null,
  freshNodeId: null,
  freshCaret: null,
  editedTextId: null,
  connecting: null,
  connectionTargetId: null,
  pointerWorld: { x: 0, y: 0 },
  connectionMenu: null,
  boxSelection: null,
  contextMenu: null,
  createMenuPosition: null,
  filesComing: 0,
  minimapOpen: false,
  expandedBatchNodeIds: NOTHING,
  draggingNode: false,
  resizingNode: false,
  groupDropTargetId: null,
  referenceTargetId: null,
  imageSettingsOpen: false,
  editor: null,
};

export const contentOf = (state: CanvasContent): CanvasContent => ({
  nodes: state.nodes,
  connections: state.connections,
  chatSessions: state.chatSessions,
  activeChatId: state.activeChatId,
  backgroundMode: state.backgroundMode,
  showImageInfo: state.showImageInfo,
});
export const sameContent = (a: CanvasContent, b: CanvasContent): boolean =>
  CONTENT_FIELDS.every((field) => a[field] === b[field]);

/** Whatever the user was doing with nodes that are gone is over, whoever took them away. */
function withoutNodes(state: CanvasState, gone: ReadonlySet<string>): Partial<CanvasInteraction> {
  const left = (id: string | null) => (id && gone.has(id) ? null : id);
  const leftOf = (ids: ReadonlySet<string>) => new Set([...ids].filter((id) => !gone.has(id)));
  const { editor, contextMenu } = state;
  return {
    selectedNodeIds: leftOf(state.selectedNodeIds),
    expandedBatchNodeIds: leftOf(state.expandedBatchNodeIds),
    hoveredNodeId: left(state.hoveredNodeId),
    dialogNodeId: left(state.dialogNodeId),
    referenceTargetId: left(state.referenceTargetId),
    editor: editor && gone.has(editor.nodeId) ? null : editor,
    contextMenu: contextMenu && "nodeId" in contextMenu && gone.has(contextMenu.nodeId) ? null : contextMenu,
  };
}

/** The store of one open canvas. Everything that works on the canvas is a plain function over it. */
export function createBoard(content: Partial<CanvasContent> = {}): Board {
  const store = createStore<CanvasState>()(() => ({
    ...INTERACTION,
    nodes: [],
    connections: [],
    chatSessions: [],
    activeChatId: null,
    backgroundMode: "lines",
    showImageInfo: false,
    ...content,
  }));
  const byId = new Map(store.getState().nodes.map((node) => [node.id, node]));
  const listeners = new Set<(change: ContentChange) => void>();

  const change = (
    update: Update<CanvasContent>,
    origin: ChangeOrigin,
    { transient = false, typedInto }: Partial<Pick<ContentChange, "transient" | "typedInto">> = {},
  ) => {
    const state = store.getState();
    const patch = typeof update === "function" ? update(state) : update;
    const before = contentOf(state);
    const after = { ...before, ...patch };
    if (sameContent(before, after)) return;
    const nodes = compareNodes(before.nodes, after.nodes);
    for (const { id } of nodes.removed) byId.delete(id);
    for (const node of nodes.added) byId.set(node.id, node);
    for (const { after: node } of nodes.changed) byId.set(node.id, node);
    const gone = new Set(nodes.removed.map(({ id }) => id));
    store.setState({ ...patch, ...(gone.size > 0 && withoutNodes(state, gone)) });
    for (const listener of [...listeners]) listener({ before, after, nodes, origin, transient, typedInto });
  };

  return {
    getState: store.getState,
    subscribe: store.subscribe,
    node: (id) => (id ? byId.get(id) : undefined),
    set(update) {
      const state = store.getState();
      const patch = typeof update === "function" ? update(state) : update;
      const fields = Object.keys(patch) as (keyof CanvasInteraction)[];
      if (fields.some((field) => patch[field] !== state[field])) store.setState(patch);
    },
    edit: (update, options) => change(update, "user", options),
    settle: (update, options) => change(update, "system", options),
    restore: (next) => change(next, "restore"),
    onContent(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}
