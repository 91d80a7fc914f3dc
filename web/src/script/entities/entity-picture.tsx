import type { ReactNode } from "react";
import { pictureOf } from "../../canvas/script/medium-of.ts";
import { useNodeRecords } from "../../canvas/script/use-canvas-nodes.ts";
import { Cover } from "../../canvas/surface/cover.tsx";
import { pictureFileOf } from "../../lib/script/node-picture.ts";
import { findStoredNode } from "../../project/store/project-changes.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { EntityRefSlot } from "../../types/script.ts";

/** The picture of a slot: the present one of its node, which may stand on another canvas, else what it was given. */
export function SlotPicture({ slot, fallback }: { slot: EntityRefSlot; fallback: ReactNode }) {
  const { nodeId = "", assetRef, storageKey } = slot;
  const here = useNodeRecords([nodeId]).get(nodeId);
  const node = here ?? findStoredNode(useProjectStore.getState().projects, nodeId)?.node;
  const isNodeShown = node && (pictureFileOf(node.metadata) || !(assetRef || storageKey));
  return <Cover medium={pictureOf(isNodeShown ? node.metadata : slot)} fallback={fallback} />;
}
