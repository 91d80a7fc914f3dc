/*
 * Picks the pictures for a project's card by walking the sorted canvases and each one's nodes from
 * the end, stopping at two.
 */
import { compareByUpdatedAt } from "../../project/store/project-records.ts";
import { type CanvasNode, CanvasNodeType, type Project } from "../../types/canvas.ts";
import type { AssetRef } from "../../types/media.ts";

export interface CardArtifact {
  id: string;
  title: string;
  content: string;
  storageKey?: string;
  assetRef?: AssetRef;
}

function artifactOf(canvasId: string, node: CanvasNode): CardArtifact | null {
  // The primary image wins, then the first one. The node's own fields fill whatever that image
  // lacks.
  const { images = [], primaryImageId, ...own } = node.metadata;
  const image = images.find(({ id }) => id === primaryImageId) ?? images[0];
  // `||` lets an empty string fall through to the node's own content, which `??` would not.
  const content = image?.content || own.content || "";
  const storageKey = image?.storageKey || own.storageKey;
  const assetRef =
    image?.assetRef ?? own.assetRef ?? (storageKey ? { backend: "indexeddb" as const, storageKey } : undefined);
  if (!content && !assetRef) return null;
  return { id: `${canvasId}:${node.id}`, title: node.title, content, storageKey, assetRef };
}

/** The two newest pictures of a project, the newest last. */
export function projectCardArtifacts(project: Project): CardArtifact[] {
  const found: CardArtifact[] = [];
  for (const canvas of project.canvases.toSorted(compareByUpdatedAt)) {
    for (const node of canvas.nodes.toReversed()) {
      const artifact = node.type === CanvasNodeType.Image && artifactOf(canvas.id, node);
      if (artifact) found.push(artifact);
      // With image nodes A, B, C in the first canvas, `found` is C, B and the result is B, C.
      if (found.length === 2) return found.reverse();
    }
  }
  return found.reverse();
}
