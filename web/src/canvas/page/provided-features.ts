/*
 * Registers the functions and components that generate, retry, run group batches, give new nodes
 * their settings and draw the panels. This happens as a side effect of the import: nothing is
 * exported, so the module has to be imported for its effect alone.
 */
import { ConfigNodePanel } from "../config-node/config-node-panel.tsx";
import { generateFromNode } from "../generation/generate-node.ts";
import { planGroupBatch, startGroupBatch } from "../generation/group-batch.ts";
import { retryNodeGeneration } from "../generation/retry-node.ts";
import { newNodeSettings } from "../node-settings/model-change.ts";
import { provideNodeFeatures } from "../open/features.ts";
import { GenerationPanel } from "../prompt/generation-panel.tsx";

/** What other parts of the program bring to the nodes of a canvas. */
provideNodeFeatures({
  generate: (host, nodeId, mode, prompt) => generateFromNode(host, nodeId, mode, prompt),
  retry: (host, nodeId, itemId) => retryNodeGeneration(host, nodeId, itemId),
  planGroupBatch,
  startGroupBatch,
  newNodeSettings,
  Panel: GenerationPanel,
  ConfigBody: ConfigNodePanel,
});
