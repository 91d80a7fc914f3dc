/*
 * Runs the scripts that stand in for a built-in protocol: one that generates, one that submits a
 * long task and one that asks about it. Each entry point gathers named values, from the connection
 * and, when something is ordered, from the prepared input. All of them end in executeModelScript,
 * which loads the text as a function and calls it with those values.
 */
import { messageOf } from "../../lib/message-of.ts";
import type { AiConfig, ModelCapability } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { getCredentialMode } from "../config/model-config.ts";
import type { ChatMessage, OnDelta } from "../protocols/messages.ts";
import { compressReferenceImages, hasMaskParam } from "../references/compress-references.ts";
import { isAbort, RequestError } from "../shared/errors.ts";
import { noteKey } from "../shared/sent-keys.ts";
import { assertOrdersOpen } from "../tasks/last-orders.ts";
import { loadScript } from "./load-script.ts";
import { abortableSleep, createScriptHttp, createScriptPoll, createScriptRequest } from "./script-tools.ts";

interface ScriptRun {
  capability: ModelCapability;
  script: string;
  /** The configuration resolved for the model. */
  config: AiConfig;
  signal?: AbortSignal;
}
export interface GenerateScriptRequest extends ScriptRun {
  prompt?: string;
  images?: readonly string[];
  messages?: readonly ChatMessage[];
  params?: Record<string, unknown>;
  onDelta?: OnDelta;
}
export interface QueryScriptRequest extends ScriptRun {
  taskId: string;
}

/** Every name of every form: those that a form lacks are there and empty, so that no outer name shows through. */
const NAMES = [
  "prompt",
  "images",
  "messages",
  "params",
  "taskId",
  "model",
  "baseUrl",
  "apiKey",
  "systemPrompt",
  "reasoningEffort",
  "http",
  "request",
  "poll",
  "sleep",
  "signal",
  "onDelta",
] as const;
type ScriptValues = Partial<Record<(typeof NAMES)[number], unknown>>;

export async function executeModelScript(script: string, values: ScriptValues): Promise<unknown> {
  // Loading stays outside the try, so a script that can't be parsed fails with its own SyntaxError
  // instead of an execution error.
  const run = await loadScript(script, NAMES);
  try {
    // The values go in by position, so they must follow the same list that named the parameters.
    return await run(...NAMES.map((name) => values[name]));
  } catch (error) {
    // A stop by the user must stay recognisable as one, so it isn't wrapped.
    if (isAbort(error)) throw error;
    const message = messageOf(error);
    throw new RequestError(translate("modelPlugin.executionFailed", { message }), { cause: error });
  }
}

const connection = ({ config, signal }: ScriptRun): ScriptValues => ({
  model: config.model,
  baseUrl: config.baseUrl.trim().replace(/\/+$/, ""),
  apiKey: noteKey(config.apiKey),
  http: createScriptHttp(config, signal),
  request: createScriptRequest(config, signal),
  signal,
});

async function input({ config, prompt = "", images = [], params = {}, signal }: GenerateScriptRequest) {
  // A filled parameter "image_mask" counts as a mask and keeps the pictures unshrunk; "unmasked"
  // doesn't.
  const preserveOriginal = hasMaskParam(params);
  // Preparing pictures takes time, so whether orders are open is asked only afterwards, just
  // before the script starts.
  const sent = await compressReferenceImages(config, images, { signal, preserveOriginal });
  // How it orders is its own affair: by GET too, or past the helpers that it is given.
  assertOrdersOpen();
  return { prompt, images: sent, params };
}

export async function runGenerateScript(request: GenerateScriptRequest): Promise<unknown> {
  const { config, capability, signal } = request;
  // This stands before the input is prepared, so a refused call reads no pictures.
  if (getCredentialMode(config, capability) === "lumavane") throw new Error("managed_scripts_unsupported");
  return executeModelScript(request.script, {
    ...(await input(request)),
    ...connection(request),
    messages: request.messages ?? [],
    systemPrompt: config.systemPrompt || "",
    reasoningEffort: config.reasoningEffort,
    poll: createScriptPoll(signal),
    sleep: (ms: number) => abortableSleep(ms, signal),
    onDelta: request.onDelta,
  });
}

/** Starts a long task; the caller finds its id in the answer. */
export const runSubmitScript = async (request: GenerateScriptRequest): Promise<unknown> =>
  executeModelScript(request.script, { ...(await input(request)), ...connection(request) });

/**
 * Nothing is ordered here, so the check for open orders is left out and a running task can still
 * be asked about.
 */
export const runQueryScript = (request: QueryScriptRequest): Promise<unknown> =>
  executeModelScript(request.script, { ...connection(request), taskId: request.taskId });
