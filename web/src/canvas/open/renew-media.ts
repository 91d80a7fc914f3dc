import { uploadImage } from "../../project/media/image-store.ts";
import { resolveCanvasAssetUrl } from "../../project/media/project-assets.ts";
import { knownNode } from "../../project/model/node-fields.ts";
import { buildImageMetadata } from "../../project/model/node-metadata.ts";
import { isBuiltinNodeType } from "../../project/model/node-types.ts";
import type { CanvasNode, ImageItem, NodeMetadata } from "../../types/canvas.ts";
import type { OpenCanvas } from "./open-canvas.ts";

type Kept = Pick<NodeMetadata, "assetRef" | "storageKey" | "content">;

/** Addresses of stored media live only as long as the page that made them. */
const renewed = ({ assetRef, storageKey, content }: Kept): Promise<string> =>
  resolveCanvasAssetUrl(assetRef ?? (storageKey ? { backend: "indexeddb", storageKey } : undefined), content);

const renewItem = async (item: ImageItem): Promise<ImageItem> => {
  const content = item.content ? await renewed(item) : item.content;
  return content === item.content ? item : { ...item, content };
};

const OWN_MEDIA = ["image", "video", "audio", "file"];

async function renewMetadata(node: CanvasNode): Promise<NodeMetadata> {
  const { type, metadata } = node;
  if (type === "3d") {
    const model3d = (metadata.model3d ?? {}) as Kept;
    const content = await renewed(model3d);
    return content ? { ...metadata, content, model3d: { ...model3d, content } } : metadata;
  }
  // Other types keep texts where these keep an address, unless something of theirs was stored.
  const { metadata: kept } = knownNode(node);
  if (!OWN_MEDIA.includes(type) && !kept.assetRef && !kept.storageKey) return metadata;
  const content = kept.content || kept.assetRef || kept.storageKey ? await renewed(kept) : undefined;
  const images = metadata.images && (await Promise.all(metadata.images.map(renewItem)));
  return {
    ...metadata,
    ...(content !== undefined && { content }),
    ...(images && { images }),
  };
}

const isInline = ({ type, metadata }: CanvasNode) =>
  type === "image" && !metadata.storageKey && !metadata.assetRef && metadata.content?.startsWith("data:");

interface Renewal {
  before: CanvasNode;
  metadata: NodeMetadata;
}
/** Milliseconds in which addresses are gathered. Frames read their own media: nobody waits for the record to be shown. */
const TOGETHER = 100;

export interface MediaRenewal {
  /** Resolves when the media of these nodes have an address that works. */
  ready(nodeIds: Iterable<string>): Promise<void>;
  /** Whether the node's media were renewed, and so can be shown at no cost. */
  isRead(nodeId: string): boolean;
  stop(): void;
}

/** Renews the addresses of what comes near the view first, and of the rest when something uses it. */
export function renewMedia({ board, frames }: Pick<OpenCanvas, "board" | "frames">): MediaRenewal {
  const asked = new Map<string, Promise<void>>();
  const read = new Set<string>();
  let stopped = false;

  const put = (renewals: readonly Renewal[], transient: boolean) => {
    // Someone may have put another medium there in the meantime.
    const current = renewals.filter(
      ({ before }) => board.node(before.id)?.metadata.content === before.metadata.content,
    );
    if (stopped || current.length === 0) return;
    const byId = new Map(current.map((renewal) => [renewal.before.id, renewal]));
    const renew = (node: CanvasNode): CanvasNode => {
      const renewal = byId.get(node.id);
      if (!renewal) return node;
      const { before, metadata } = renewal;
      return {
        ...node,
        metadata: node.metadata === before.metadata ? metadata : { ...node.metadata, content: metadata.content },
      };
    };
    board.settle(({ nodes }) => ({ nodes: nodes.map(renew) }), { transient });
  };

  let waiting: Renewal[] = [];
  let next: Promise<void> | null = null;
  /** Each change of the board walks over all its nodes, and many addresses come at once. */
  const putSoon = (renewal: Renewal): Promise<void> => {
    waiting.push(renewal);
    next ??= new Promise((resolve) => {
      setTimeout(() => {
        const renewals = waiting;
        [waiting, next] = [[], null];
        put(renewals, true);
        resolve();
      }, TOGETHER);
    });
    return next;
  };
  const renew = async (node: CanvasNode) => {
    if (isInline(node)) {
      const stored = await uploadImage(node.metadata.content ?? "").catch(() => null);
      if (stored?.storageKey)
        put([{ before: node, metadata: { ...node.metadata, ...buildImageMetadata(stored) } }], false);
      return;
    }
    const metadata = await renewMetadata(node);
    const isSame =
      metadata.content === node.metadata.content &&
      metadata.images?.every((item, i) => item === node.metadata.images?.[i]) !== false;
    if (!isSame) await putSoon({ before: node, metadata });
  };
  const ready = async (nodeIds: Iterable<string>) => {
    const all = [...nodeIds].map((id) => {
      const node = board.node(id);
      const running = asked.get(id) ?? (node ? renew(node) : Promise.resolve());
      asked.set(id, running);
      void running.then(() => read.add(id));
      return running;
    });
    await Promise.all(all);
  };

  /** The references of a node are shown, and soon used. */
  const readyUpstream = (nodeIds: ReadonlySet<string>) => {
    if (nodeIds.size === 0) return;
    const { connections } = board.getState();
    void ready(connections.filter((line) => nodeIds.has(line.toNodeId)).map((line) => line.fromNodeId));
  };
  const showsUpstream = (id: string) => {
    const { type = "" } = board.node(id) ?? {};
    return type === "config" || !isBuiltinNodeType(type);
  };
  const look = () => {
    const shown = frames.frames();
    void ready(shown);
    readyUpstream(new Set(shown.filter(showsUpstream)));
  };
  const end = [
    board.onContent(({ nodes }) => {
      for (const { id } of nodes.removed) {
        asked.delete(id);
        read.delete(id);
      }
    }),
    frames.subscribe(look),
    board.subscribe(({ dialogNodeId }, before) => {
      if (dialogNodeId && dialogNodeId !== before.dialogNodeId) readyUpstream(new Set([dialogNodeId]));
    }),
  ];
  look();
  return {
    ready,
    isRead: (id) => read.has(id),
    stop() {
      stopped = true;
      for (const stop of end) stop();
    },
  };
}
