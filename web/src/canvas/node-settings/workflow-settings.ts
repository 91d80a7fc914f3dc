import { resolveAutodlWorkflow } from "../../generation/tasks/autodl-workflow.ts";
import type { AutodlWorkflow } from "../../lib/models/autodl/workflows.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { NodeMetadata } from "../../types/canvas.ts";

type WorkflowSettings = Pick<AiConfig, "vquality" | "videoSeconds">;
type Duration = NonNullable<AutodlWorkflow["duration"]>;

export function workflowAllowsSeconds({ min, max, integer }: Duration, text: string): boolean {
  const seconds = text.trim() ? Number(text) : Number.NaN;
  return seconds >= min && seconds <= max && (!integer || Number.isInteger(seconds));
}

/** The settings that a workflow takes, and its own values for the others. */
export function fitWorkflowSettings(
  { resolution, duration }: AutodlWorkflow,
  { vquality, videoSeconds }: WorkflowSettings,
): WorkflowSettings {
  const keepsSeconds = !duration || workflowAllowsSeconds(duration, videoSeconds);
  return {
    vquality: resolution.options.includes(vquality) ? vquality : resolution.default,
    videoSeconds: keepsSeconds ? videoSeconds : String(duration.default),
  };
}

/** The user's general settings are made for other models: a node without its own takes what its workflow allows. */
export function workflowConfigFromMetadata(config: AiConfig, metadata: NodeMetadata): Partial<AiConfig> {
  const workflow = resolveAutodlWorkflow(config);
  if (!workflow) return {};
  const { vquality, videoSeconds } = fitWorkflowSettings(workflow, config);
  return { ...(!metadata.vquality && { vquality }), ...(!metadata.seconds && { videoSeconds }) };
}
