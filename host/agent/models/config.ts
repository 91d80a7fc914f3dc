/*
 * Reads an unknown value as one of the forms of `AgentModelConfig`. `credentialMode` is looked at
 * first, then `source`, and what names neither a managed nor a signed-in model is read as the
 * user's own channel. The first two forms refuse fields that aren't theirs, while the last one
 * drops them.
 */
import { fieldsOf, isFilledText, isText } from "#lib/agent/plain.ts";
import type { AgentModelConfig } from "#lib/desktop/agent.ts";
import { isProviderId } from "#lib/providers.ts";

/** A model of one of the user's own channels. */
export type OwnKeyConfig = Extract<AgentModelConfig, { baseUrl: string }>;

/** A copy with the fields of its form alone. */
export function parseAgentModelConfig(raw: unknown): AgentModelConfig {
  const config = readConfig(fieldsOf(raw) ?? {});
  if (!config) throw new Error("invalid_agent_model_config");
  return config;
}

function readConfig(fields: Record<string, unknown>): AgentModelConfig | undefined {
  const { credentialMode, source, model, apiFormat, agentApiMode } = fields;
  // Goes by keys, not values: a foreign field that is present but undefined is refused too.
  const holdsOnly = (...names: string[]) => Object.keys(fields).every((name) => names.includes(name));
  // A name of blanks alone is refused; others are passed on untrimmed.
  const named = isText(model) && model.trim() !== "";
  if (credentialMode === "lumavane") {
    if (!named || apiFormat !== "openai" || agentApiMode !== "chat_completions") return undefined;
    if (!holdsOnly("credentialMode", "model", "apiFormat", "agentApiMode")) return undefined;
    return { credentialMode, model, apiFormat, agentApiMode };
  }
  // Beyond this line the mode is absent or "byok". A "chatgpt" source that also carries "byok"
  // still fails, at `holdsOnly`.
  if (credentialMode !== undefined && credentialMode !== "byok") return undefined;
  if (source === "chatgpt" || source === "platform") {
    return named && holdsOnly("source", "model") ? { source, model } : undefined;
  }
  return source === undefined || source === "byok" ? parseOwnKeyConfig(fields) : undefined;
}

export function parseOwnKeyConfig(raw: unknown): OwnKeyConfig | undefined {
  const { model, baseUrl, apiKey, apiFormat, agentApiMode, supportsImageInput, provider } = fieldsOf(raw) ?? {};
  // The key may be empty, for services that need none, but it has to be a text.
  if (!isFilledText(model) || !isFilledText(baseUrl) || !isText(apiKey)) return undefined;
  if (apiFormat !== "openai" && apiFormat !== "gemini") return undefined;
  if (agentApiMode !== "responses" && agentApiMode !== "chat_completions") return undefined;
  if (typeof supportsImageInput !== "boolean") return undefined;
  const config: OwnKeyConfig = { model, baseUrl, apiKey, apiFormat, agentApiMode, supportsImageInput };
  // An unknown provider refuses the whole config instead of being dropped.
  if (provider === undefined) return config;
  return isProviderId(provider) ? { ...config, provider } : undefined;
}
