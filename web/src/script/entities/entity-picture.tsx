import type { ReactNode } from "react";
import { pictureOf } from "../../canvas/script/medium-of.ts";
import { useNodeRecords } from "../../canvas/script/use-canvas-nodes.ts";
import { Cover } from "../../canvas/surface/cover.tsx";
import { findStoredNode } from "../../project/store/project-changes.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { EntityRefSlot } from "../../types/script.ts";

/** The picture of a slot; its node may stand on another canvas. */
export function SlotPicture({ slot, fallback }: { slot: EntityRefSlot; fallback: ReactNode }) {
  const { nodeId = "", assetRef, storageKey } = slot;
  const here = useNodeRecords([nodeId]).get(nodeId);
  const hasFile = Boolean(assetRef || storageKey);
  const node = here ?? (hasFile ? undefined : findStoredNode(useProjectStore.getState().projects, nodeId)?.node);
  const held = node?.metadata ?? (hasFile ? slot : undefined);
  return held ? <Cover medium={pictureOf(held)} fallback={fallback} /> : fallback;
}
