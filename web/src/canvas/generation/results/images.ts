/*
 * Makes one or several pictures for a single result node. Every picture gets an id and a waiting
 * place in the node before anything is requested, and each result or failure is written to its
 * place by that id, in whatever order they come. Remote tasks are handed to runLongTasks with the
 * same ids; otherwise makePictures asks for them all side by side and settles the node and its
 * source at the end.
 */
import { randomId } from "../../../lib/ids.ts";
import { buildGenerationMetadata } from "../../../project/model/node-metadata.ts";
import { failPicture, settleNode, showPicture, waitingPicture } from "../../../project/model/node-results.ts";
import { NODE_TYPE_DEFAULTS } from "../../../project/model/node-types.ts";
import type { NodeMetadata, Size } from "../../../types/canvas.ts";
import { clampGenerationCount } from "../../node-settings/node-config.ts";
import { makePicture } from "../make-media.ts";
import type { Payload } from "../payload.ts";
import { errorText, keepRun, type Run, updateNode } from "../run.ts";
import { runLongTasks } from "./long-tasks.ts";
import { placeResult } from "./result-node.ts";
import { settleSource } from "./settle.ts";

/** Asks for all pictures at once; each comes into its place when it is there. */
async function makePictures(
  run: Run,
  payload: Payload,
  { nodeId, itemIds, box }: { nodeId: string; itemIds: readonly string[]; box: Size },
): Promise<void> {
  const { host, controller } = run;
  const failures: string[] = [];
  // Each request catches its own error, so one failure does not make Promise.all reject while the
  // others are still running.
  await Promise.all(
    itemIds.map(async (itemId) => {
      try {
        const stored = await makePicture(run, payload, nodeId);
        updateNode(host, nodeId, (node) => showPicture(node, itemId, stored, box));
        // The others may take minutes. One alone is kept with the end of its run.
        if (itemIds.length > 1) void keepRun(run);
        // The first picture to arrive already settles the source; it need not wait for the rest.
        if (!controller.signal.aborted) settleSource(run);
      } catch (error) {
        // A stopped request is no failure: it is neither counted nor shown in its place.
        if (controller.signal.aborted) return;
        const text = errorText(host, error);
        failures.push(text);
        updateNode(host, nodeId, (node) => failPicture(node, itemId, text));
      }
    }),
  );
  if (controller.signal.aborted) return;
  const [failure] = failures;
  // With four pictures and one failure, 1 < 4 gives the notice of a partial failure. With four
  // failures the text of the one that failed first is shown, and the source is settled with it
  // too.
  const isAnyDone = failures.length < itemIds.length;
  if (failure) host.notify("error", isAnyDone ? host.t("canvas.projectPage.partialFailed") : failure);
  // A refused one may be under way again already.
  updateNode(host, nodeId, (node) => settleNode(node, isAnyDone ? undefined : host.t("canvas.projectPage.allFailed")));
  settleSource(run, isAnyDone ? undefined : failure);
}

/** What one kind of pictures has of its own. */
export interface PictureOptions {
  /** The pictures are fitted into it. */
  box?: Size;
  /**
   * Spread before the fields of the generation, which win where both have the same one.
   */
  metadata?: NodeMetadata;
}

export async function generateImages(
  run: Run,
  payload: Payload,
  { box = NODE_TYPE_DEFAULTS.image, metadata }: PictureOptions = {},
): Promise<void> {
  const { config, source, plan, onStarted } = run;
  const { prompt, context, mask } = payload;
  // A count of 3 gives three ids, hence three waiting pictures and three requests or tasks.
  const itemIds = Array.from({ length: clampGenerationCount(config.count) }, () => randomId());
  const type = context.referenceImages.length > 0 ? "edit" : "generation";
  const nodeId = placeResult(run, {
    type: "image",
    fallbackTitle: "Generated Image",
    prompt,
    size: { width: box.width, height: box.height },
    metadata: {
      ...metadata,
      ...buildGenerationMetadata(type, config, itemIds.length, context.referenceImages, mask),
      prompt,
      status: "loading",
      images: itemIds.map(waitingPicture),
      primaryImageId: undefined,
      remoteTask: undefined,
      ...(source?.metadata.providerOptions && { providerOptions: source.metadata.providerOptions }),
    },
  });
  if (plan.mode === "remote_task") return runLongTasks(run, payload, { capability: "image", nodeId, itemIds });
  onStarted?.({ nodeId, taskIds: [] });
  return makePictures(run, payload, { nodeId, itemIds, box });
}
