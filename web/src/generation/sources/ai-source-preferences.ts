/*
 * Defines which source each capability uses and checks such a record when it comes from outside as
 * an unknown value. The parser goes from the outer record to each selection and builds new objects
 * on the way. Whatever breaks a rule ends in the same error, so no partial result comes out.
 */
import { isFields } from "../../lib/fields.ts";
import type { CredentialCapability } from "../../types/ai-config.ts";

export interface AiSourceSelection {
  source: "platform" | "chatgpt";
  modelId: string;
}
/** Which capabilities are handed to a subscription instead of the user's own keys. */
export interface AiSourcePreferences {
  version: 1;
  selections: Partial<Record<CredentialCapability, AiSourceSelection>>;
}

export const NO_AI_SOURCES: AiSourcePreferences = { version: 1, selections: {} };

/**
 * Typed as plain strings so that any key can be looked up, while `satisfies` still checks the
 * names. It doesn't demand all of them: a capability missing here has its selection refused.
 */
const CAPABILITIES: readonly string[] = ["agent", "image", "video", "text", "audio"] satisfies CredentialCapability[];

const invalid = () => new Error("invalid_ai_source_preferences");

function exactRecord(value: unknown, fields: readonly string[]): Record<string, unknown> {
  // Only surplus fields are refused here. A missing one, such as `version` or `modelId`, comes out
  // as undefined and fails the caller's own check.
  if (!isFields(value) || Object.keys(value).some((key) => !fields.includes(key))) throw invalid();
  return value;
}

function parseSelection(capability: string, value: unknown): AiSourceSelection {
  const { source, modelId } = exactRecord(value, ["source", "modelId"]);
  const known = source === "platform" || (source === "chatgpt" && capability === "agent");
  if (!known || typeof modelId !== "string" || !modelId.trim()) throw invalid();
  return { source, modelId };
}

/** Answers a clean copy, or fails on anything unknown: a half-read choice could spend the wrong money. */
export function parseAiSourcePreferences(value: unknown): AiSourcePreferences {
  const { version, selections } = exactRecord(value, ["version", "selections"]);
  if (version !== 1) throw invalid();
  const entries = Object.entries(exactRecord(selections, CAPABILITIES));
  return {
    version: 1,
    selections: Object.fromEntries(
      entries.map(([capability, selection]) => [capability, parseSelection(capability, selection)]),
    ),
  };
}
