/*
 * Makes the one sound of a run. A waiting audio node is placed first, then the run either goes
 * over to the long-task path or asks for the sound directly, shows it in that node and settles the
 * source. Errors aren't caught here but reach the caller.
 */
import { buildAudioSettingsMetadata } from "../../../project/model/node-metadata.ts";
import { showSound } from "../../../project/model/node-results.ts";
import { NODE_TYPE_DEFAULTS } from "../../../project/model/node-types.ts";
import type { NodeMetadata } from "../../../types/canvas.ts";
import { makeSound } from "../make-media.ts";
import type { Payload } from "../payload.ts";
import { type Run, updateNode } from "../run.ts";
import { runLongTasks } from "./long-tasks.ts";
import { placeResult } from "./result-node.ts";
import { settleSource } from "./settle.ts";

export const soundRecord = ({ config }: Pick<Run, "config">, { prompt }: Payload): NodeMetadata => ({
  prompt,
  ...buildAudioSettingsMetadata(config),
});

export async function generateSound(run: Run, payload: Payload): Promise<void> {
  const { host, plan, onStarted } = run;
  const { width, height } = NODE_TYPE_DEFAULTS.audio;
  const nodeId = placeResult(run, {
    type: "audio",
    fallbackTitle: "Generated Audio",
    prompt: payload.prompt,
    size: { width, height },
    isCentred: true,
    metadata: { ...soundRecord(run, payload), status: "loading", remoteTask: undefined },
  });
  // A long task ends this function here: the direct request and the settling below are for the
  // other modes.
  if (plan.mode === "remote_task") return runLongTasks(run, payload, { capability: "audio", nodeId });
  onStarted?.({ nodeId, taskIds: [] });
  const stored = await makeSound(run, payload, nodeId);
  // Content that has come into the node while the sound was being made stays, and the new sound
  // isn't shown.
  updateNode(host, nodeId, (node) => (node.metadata.content ? node : showSound(node, stored)));
  settleSource(run);
}
