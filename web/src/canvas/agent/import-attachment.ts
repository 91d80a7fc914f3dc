/*
 * Puts a file on a canvas as a node: the bytes are stored first, then the node that refers to them
 * is added as an ordinary operation. The storing is handed in as a function, so it runs only once
 * the canvas is known to lack the node. Whatever goes wrong rejects the returned promise.
 */
import type { AgentAttachmentImport } from "../../lib/desktop/agent-canvas.ts";
import { storeCanvasImage, storeCanvasMedia } from "../../project/media/project-assets.ts";
import { buildImageMetadata, buildVideoMetadata } from "../../project/model/node-metadata.ts";
import { FILM_BOX } from "../../project/model/node-results.ts";
import { fitSizeInBox } from "../../project/model/node-size.ts";
import { NODE_TYPE_DEFAULTS } from "../../project/model/node-types.ts";
import { projectsRead } from "../../project/store/projects-read.ts";
import type { NodeMetadata, Size } from "../../types/canvas.ts";
import type { StoredMedia } from "../../types/media.ts";
import { canvasHost } from "../open/canvas-host.ts";
import { applyAgentOps } from "./apply-agent-ops.ts";
import { createTurns } from "./queue.ts";

type Attachment = AgentAttachmentImport["attachment"];
/**
 * Must stay apart from the turns of applyAgentOps: placeFile awaits that function within its own
 * turn, and with shared turns it would wait for itself.
 */
const inTurn = createTurns();

function nodeFor(kind: Attachment["kind"], stored: StoredMedia): { nodeType: string; metadata: NodeMetadata } & Size {
  if (kind === "image") {
    // A width or height of 0 falls back too, not just a missing one.
    const size = fitSizeInBox(stored.width || 360, stored.height || 240);
    return { nodeType: "image", ...size, metadata: buildImageMetadata(stored) };
  }
  if (kind === "video") {
    const size = fitSizeInBox(stored.width || 1280, stored.height || 720, FILM_BOX, FILM_BOX);
    return { nodeType: "video", ...size, metadata: buildVideoMetadata(stored) };
  }
  const { url: content, storageKey, assetRef, mimeType, bytes } = stored;
  const file = { content, ...(storageKey && { storageKey }), ...(assetRef && { assetRef }), mimeType, bytes };
  // A model keeps its file under model3d, whereas other files spread theirs over the metadata
  // itself.
  if (kind === "glb") return { nodeType: "3d", width: 640, height: 480, metadata: { model3d: file } };
  const { width, height } = NODE_TYPE_DEFAULTS.file;
  return { nodeType: "file", width, height, metadata: { status: "success", ...file } };
}

/** Gives a file a node of its own on a canvas, open or not. The same file comes there once. */
export const placeFile = (
  canvasId: string,
  { handle, name, kind }: Pick<Attachment, "handle" | "name" | "kind">,
  store: (nodeId: string) => Promise<StoredMedia>,
): Promise<void> =>
  inTurn(canvasId, async () => {
    await projectsRead();
    // Made from kind and handle alone, so a second import finds the first node, even under another
    // title. Once that node is deleted, the file can be placed again.
    const id = `agent-${kind}-${handle}`;
    const isThere = canvasHost(canvasId)
      .getNodes()
      .some((node) => node.id === id);
    if (isThere) return;
    const node = nodeFor(kind, await store(id));
    const [receipt] = await applyAgentOps(canvasId, [{ type: "add_node", id, title: name, ...node }]);
    // A refused operation is answered with a receipt and doesn't throw, so it is turned into an
    // error here.
    if (receipt?.status !== "applied") throw new Error(receipt?.reason);
  });

/** Brings a file that the agent has read onto a canvas. */
export const importAttachment = (
  canvasId: string,
  { mimeType, ...file }: Attachment,
  load: () => Promise<Uint8Array>,
): Promise<void> =>
  placeFile(canvasId, file, async (nodeId) => {
    const content = new Blob([(await load()) as Uint8Array<ArrayBuffer>], { type: mimeType });
    const host = canvasHost(canvasId);
    const store = file.kind === "image" ? storeCanvasImage : storeCanvasMedia;
    return store(content, {
      projectId: host.projectId(),
      projectTitle: host.projectTitle(),
      workspacePath: host.workspacePath(),
      canvasId,
      nodeId,
      name: file.name,
      mimeType,
      source: { type: "agent-attachment", canvasId },
    });
  });
