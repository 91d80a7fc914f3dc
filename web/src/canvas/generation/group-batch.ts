import type { CanvasNode } from "../../types/canvas.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import { generateFromNode } from "./generate-node.ts";
import { promptToSendAgain } from "./prompt-text.ts";

/** Services take a few films at a time more kindly than all at once. */
const PAUSE_MS = 800;

export interface GroupBatch {
  /** The films that would be made now. */
  start: readonly CanvasNode[];
  /** How many members have their film already. */
  skipped: number;
}

/** Which films of a group are still to be made. One that is being made is neither started nor finished. */
export function planGroupBatch(members: readonly CanvasNode[]): GroupBatch {
  const films = members.filter(
    ({ type, metadata: { generationMode = "video", prompt } }) =>
      type === "video" && generationMode === "video" && Boolean(prompt?.trim()),
  );
  return {
    start: films.filter(({ metadata: { status } }) => status !== "success" && status !== "loading"),
    skipped: films.filter(({ metadata }) => metadata.status === "success").length,
  };
}

export async function startGroupBatch(host: CanvasHost, groupId: string): Promise<void> {
  const { start, skipped } = planGroupBatch(host.getNodes().filter(({ metadata }) => metadata.groupId === groupId));
  if (start.length === 0) {
    host.notify("info", host.t("canvas.groupBatch.none"));
    return;
  }
  for (const [index, { id, metadata }] of start.entries()) {
    if (index > 0) await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
    void generateFromNode(host, id, "video", promptToSendAgain(metadata));
  }
  host.notify("success", host.t("canvas.groupBatch.started", { started: start.length, skipped }));
}
