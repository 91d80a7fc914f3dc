import { usesPlan } from "../../generation/config/model-config.ts";
import { managedModelsOf, planLacks, useManagedCatalog } from "../../generation/sources/managed-catalog.ts";
import { loadManagedModels } from "../../generation/sources/managed-models.ts";
import type { ModelCapability } from "../../types/ai-config.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import { errorText } from "./run.ts";

const hasModels = (mode: ModelCapability) => managedModelsOf(useManagedCatalog.getState().snapshot, mode).length > 0;

/** Whether a run has to wait until the page knows the models of the user's plan: it would ask for the wrong one. */
export const lacksPlanModels = (host: CanvasHost, mode: ModelCapability): boolean =>
  usesPlan(host.config(), mode) && !hasModels(mode);

const waiting = new Set<string>();

/** Reads the plan's models for a run from this node. Who presses again meanwhile starts no second one. */
export async function waitForPlanModels(host: CanvasHost, nodeId: string, mode: ModelCapability): Promise<boolean> {
  const key = `${host.canvasId}:${nodeId}`;
  if (waiting.has(key)) return false;
  waiting.add(key);
  // The node shows that it is at work, and can be stopped.
  const controller = host.aborts.register(nodeId, nodeId);
  try {
    await loadManagedModels();
    if (controller.signal.aborted) return false;
    if (!hasModels(mode)) host.notify("error", planLacks(mode));
    return hasModels(mode);
  } catch (error) {
    if (!controller.signal.aborted) host.notify("error", errorText(host, error));
    return false;
  } finally {
    waiting.delete(key);
    host.aborts.release(nodeId, controller);
  }
}
