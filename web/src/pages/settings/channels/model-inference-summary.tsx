import { isMediaModelName, resolveModelRoute } from "../../../generation/config/model-routes.ts";
import { getFalModelAvailability } from "../../../generation/sources/fal-assessments.ts";
import { getFalProfile } from "../../../lib/models/fal/profiles.ts";
import type { Channel, ModelCapability } from "../../../types/ai-config.ts";
import { translateKey, useTranslation } from "../../../ui/i18n/runtime.ts";

interface Props {
  channel: Channel;
  modelName: string;
  metadata?: Record<string, unknown>;
  /** What the user says that the model makes; without it the name tells. */
  capability?: ModelCapability;
}

const includes = (list: unknown, part: string) => Array.isArray(list) && list.includes(part);

function catalogParts(metadata: Record<string, unknown>): string[] {
  const { inputModalities, outputModalities, supportsTools } = metadata;
  return [
    includes(outputModalities, "text") && "config.modelInference.modality.text",
    includes(inputModalities, "image") && "config.catalog.vision",
    supportsTools === true
      ? "config.catalog.tools"
      : supportsTools === false
        ? "config.catalog.noTools"
        : "config.catalog.toolsUnknown",
  ].filter((key) => key !== false);
}

function summarize({ channel, modelName, metadata, capability }: Props): string {
  if (channel.provider === "fal") {
    const { availability } = getFalModelAvailability(modelName, metadata);
    const modality = getFalProfile(modelName)?.modality ?? capability ?? "unknown";
    return [`config.modelInference.modality.${modality}`, `fal.catalog.${availability}`]
      .map((key) => translateKey(key))
      .join(" · ");
  }
  if (metadata?.version === 1 || channel.provider === "openrouter") {
    return catalogParts(metadata ?? {})
      .map((key) => translateKey(key))
      .join(" · ");
  }
  const { provider, baseUrl, apiFormat } = channel;
  const query = { provider, baseUrl, apiFormat, model: modelName };
  // A name that speaks of media but fits no rule tells nothing; any other one is taken for a text model.
  const userCapability = capability ?? (isMediaModelName(modelName) ? undefined : "text");
  const asked = resolveModelRoute({ ...query, userCapability });
  // Some services have no guess for text: their plain route is meant.
  const route = asked.adapterId || userCapability !== "text" ? asked : resolveModelRoute(query);
  return translateKey("config.modelInference.summary", {
    modality: translateKey(`config.modelInference.modality.${route.modality}`),
    execution: translateKey(`config.modelInference.execution.${route.execution}`),
    protocol: translateKey(`config.modelInference.adapter.${route.adapterId ?? "unsupported"}`),
  });
}

/** Tells how the program will call a model. */
export function ModelInferenceSummary(props: Props) {
  useTranslation();
  return <span className="text-muted-foreground text-xs leading-4">{summarize(props)}</span>;
}
