import type { Api, AssistantMessageEventStream, Model, ProviderStreams, StreamOptions } from "@earendil-works/pi-ai";
import { fieldsOf, isFilledText } from "#lib/agent/plain.ts";
import { withoutSilenceLimit } from "../../network.ts";

export type OwnApi = "openai-completions" | "openai-responses" | "google-generative-ai";

/** How a user's own service is asked. Its failures are shown and stored: they say what went wrong, and no key. */
export async function loadStreams(api: OwnApi, apiKey: string, send = fetch): Promise<ProviderStreams> {
  const [{ createAssistantMessageEventStream }, own] = await Promise.all([
    import("@earendil-works/pi-ai"),
    load(api, send),
  ]);
  const guard = (source: AssistantMessageEventStream): AssistantMessageEventStream => {
    const target = createAssistantMessageEventStream();
    void (async () => {
      for await (const event of source) {
        if (event.type === "error" && event.error.errorMessage) {
          event.error.errorMessage = withoutKey(readableFailure(event.error.errorMessage), apiKey);
        }
        target.push(event);
      }
      target.end();
    })();
    return target;
  };
  return {
    stream: (model, context, options) => guard(own.stream(model, context, options)),
    streamSimple: (model, context, options) => guard(own.streamSimple(model, context, options)),
  };
}

async function load(api: OwnApi, send: typeof fetch): Promise<ProviderStreams> {
  switch (api) {
    case "openai-completions":
      return patient(
        (await import("@earendil-works/pi-ai/api/openai-completions.lazy")).openAICompletionsApi(),
        send,
        withMissedThoughts,
      );
    case "openai-responses":
      return patient(
        (await import("@earendil-works/pi-ai/api/openai-responses.lazy")).openAIResponsesApi(),
        send,
        withoutLostThoughts,
      );
    case "google-generative-ai":
      return (await import("@earendil-works/pi-ai/api/google-generative-ai.lazy")).googleGenerativeAIApi();
  }
}

function patient(
  { stream, streamSimple }: ProviderStreams,
  send: typeof fetch,
  mend: (payload: unknown, model: Model<Api>) => unknown,
): ProviderStreams {
  const own = <Options extends StreamOptions>(options?: Options) => ({
    ...options,
    fetch: withoutSilenceLimit(send),
    onPayload: async (payload: unknown, model: Model<Api>) =>
      mend((await options?.onPayload?.(payload, model)) ?? payload, model),
  });
  return {
    stream: (model, context, options) => stream(model, context, own(options)),
    streamSimple: (model, context, options) => streamSimple(model, context, own(options)),
  };
}

/**
 * A model that thinks may refuse a conversation with an answer that has no thoughts: one of another model, or given
 * under another key. The runtime knows this only of models from its own catalogue.
 */
function withMissedThoughts(payload: unknown, { compat }: Model<Api>): unknown {
  const { messages } = fieldsOf(payload) ?? {};
  if (!fieldsOf(compat)?.requiresReasoningContentOnAssistantMessages || !Array.isArray(messages)) return payload;
  const mended = messages.map((message) =>
    message.role === "assistant" ? { reasoning_content: "", ...message } : message,
  );
  return { ...fieldsOf(payload), messages: mended };
}

/**
 * The runtime repeats what a model thought and has the service keep nothing: thoughts that don't travel whole are
 * refused as unknown there, and so is the id of whatever followed them.
 */
function withoutLostThoughts(payload: unknown): unknown {
  const { input } = fieldsOf(payload) ?? {};
  const isLost = (item: unknown) => {
    const { type, encrypted_content: whole } = fieldsOf(item) ?? {};
    return type === "reasoning" && !whole;
  };
  if (!Array.isArray(input) || !input.some(isLost)) return payload;
  const kept = input
    .filter((item) => !isLost(item))
    .map((item, index) => {
      if (item.type === "message") return { ...item, id: `msg_${index}` };
      return item.type === "function_call" ? { ...item, id: undefined } : item;
    });
  return { ...fieldsOf(payload), input: kept };
}

/**
 * The runtime hands on a service's answer as JSON, and names the maker of the interface, whoever was asked. Status and
 * code stay: they tell what may be tried again.
 */
function readableFailure(raw: string): string {
  const text = raw.replace(/^OpenAI API error \((\d+)\)/, "$1");
  const [, before = "", json = ""] = /^([^{]*)(\{.*\})$/s.exec(text) ?? [];
  const body = fieldsOf(parseJson(json));
  const error = fieldsOf(body?.error) ?? body;
  if (!isFilledText(error?.message)) return text;
  const code = [error.code, error.status, error.type].find(isFilledText);
  return `${before}${error.message}${code ? ` (${code})` : ""}`;
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Anything shorter is found in ordinary words. */
const SHORTEST_KEY = 8;

const withoutKey = (text: string, apiKey: string): string =>
  apiKey.length < SHORTEST_KEY
    ? text
    : text.replaceAll(apiKey, "[redacted]").replaceAll(encodeURIComponent(apiKey), "[redacted]");
