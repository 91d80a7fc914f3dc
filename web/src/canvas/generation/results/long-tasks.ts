/*
 * Starts remote tasks for a node that has already been placed, one for each picture or a single
 * one for the node. All starts run side by side, and each place is decided once, either by its
 * recorded task or by the end of its attempt without one. When the last is decided, onStarted gets
 * the ids of all recorded tasks. Failures are reported after every start has ended.
 */
import { failPicture, settleNode } from "../../../project/model/node-results.ts";
import type { RemoteMediaTask } from "../../../types/remote-task.ts";
import { translate } from "../../../ui/i18n/runtime.ts";
import type { Payload } from "../payload.ts";
import { errorText, type Run, updateNode } from "../run.ts";
import { scriptSourceOfNode } from "../script/script-source.ts";
import { settleSource } from "./settle.ts";

export interface LongTasks {
  capability: RemoteMediaTask["capability"];
  nodeId: string;
  /** One task for each picture; without pictures one for the node. */
  itemIds?: readonly string[];
}

/**
 * Hands a result to the services that take their time. The canvas is kept first, so that what arrives after a
 * crash finds its node. Resolves when the services have their tasks; the results come by themselves.
 */
export async function runLongTasks(
  run: Run,
  payload: Payload,
  { capability, nodeId, itemIds }: LongTasks,
): Promise<void> {
  const { host, services, config, source, controller, onStarted } = run;
  await host.saveNow();
  // Saving takes time, and a run stopped meanwhile must not start a task.
  controller.signal.throwIfAborted();
  const { prompt, images, prepared, context, mask } = payload;
  if (mask) throw new Error(translate("apiErrors.maskModelUnsupported"));
  // The single undefined stands for the node itself, so a film goes through the same steps as a
  // picture.
  const places = itemIds ?? [undefined];
  const recorded: string[] = [];
  const failures: string[] = [];
  let undecided = places.length;
  // With three places of which one fails, undecided falls from 3 to 0 and onStarted gets two ids.
  // If nothing was recorded, it isn't called.
  const decide = (task?: RemoteMediaTask) => {
    if (task) recorded.push(task.id);
    undecided -= 1;
    if (undecided === 0 && recorded.length > 0) onStarted?.({ nodeId, taskIds: recorded });
  };
  const start = async (itemId: string | undefined) => {
    // Keeps the finally block from deciding a place a second time after its task was recorded.
    let isRecorded = false;
    try {
      await services.startRemoteGeneration({
        config: { ...config, count: "1" },
        capability,
        prompt: prepared?.prompt ?? prompt,
        references: images,
        audioReferences: context.referenceAudios,
        videoReferences: context.referenceVideos,
        preparedGeneration: prepared,
        scriptSource: scriptSourceOfNode(host.getNodes(), nodeId),
        target: {
          projectId: host.projectId(),
          canvasId: host.canvasId,
          nodeId,
          ...(itemId && { itemId }),
          ...(source && { sourceNodeId: source.id }),
        },
        signal: controller.signal,
        onRecorded(task) {
          isRecorded = true;
          decide(task);
        },
      });
    } catch (error) {
      if (controller.signal.aborted) return;
      const text = errorText(host, error);
      failures.push(text);
      // A film has no place of its own; its failure goes to the node below.
      if (itemId) updateNode(host, nodeId, (node) => failPicture(node, itemId, text));
    } finally {
      if (!isRecorded) decide();
    }
  };
  await Promise.all(places.map(start));
  const [failure] = failures;
  if (!failure) return;
  host.notify("error", failures.length < places.length ? host.t("canvas.projectPage.partialFailed") : failure);
  // The other tasks are still under way, so the node must not be settled yet.
  if (failures.length < places.length) return;
  updateNode(host, nodeId, (node) => settleNode(node, failure));
  settleSource(run, failure);
}
