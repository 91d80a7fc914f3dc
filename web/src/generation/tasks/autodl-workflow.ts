/*
 * Finds the AutoDL workflow behind a configuration's video model: the model's reference leads to
 * its channel, and the bare name is looked up only when that channel is an AutoDL one.
 */
import { type AutodlWorkflow, getAutodlWorkflow } from "../../lib/models/autodl/workflows.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import { getCredentialMode, resolveChannelForModel } from "../config/model-config.ts";
import { getModelName } from "../config/model-refs.ts";
import { isAutodlChannel } from "../config/model-routes.ts";
import { resolveRequestModelName } from "../entry/generate-media.ts";

/** The workflow that makes the films of a configuration, when it names one. */
export function resolveAutodlWorkflow(config: AiConfig): AutodlWorkflow | undefined {
  // Asked first, so that in this mode no model or channel is resolved at all.
  if (getCredentialMode(config, "video") === "lumavane") return undefined;
  const ref = resolveRequestModelName({ config, modality: "video" });
  return isAutodlChannel(resolveChannelForModel(config, ref)) ? getAutodlWorkflow(getModelName(ref)) : undefined;
}
