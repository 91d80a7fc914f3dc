/*
 * Runs the user's submit and query scripts and turns their loose answers into typed ones. A
 * submission has to yield a task id, which later queries pass back to the query script. A query's
 * answer is checked by its status first, then by the fields which that status needs. An answer
 * that doesn't fit throws and is never taken for a pending task.
 */
import type { AiConfig } from "../../types/ai-config.ts";
import type { RemoteMediaTask } from "../../types/remote-task.ts";
import type { AdapterContext, GenerationResult, RemoteQueryResult } from "../adapters/contract.ts";
import { runQueryScript, runSubmitScript } from "../scripts/run-model-script.ts";
import { normalizePluginImages, normalizeScriptVideo } from "../scripts/script-answers.ts";
import { idOf, record, textOf } from "../shared/json.ts";

type Capability = RemoteMediaTask["capability"];

/** Starts a long task through the user's own script. */
export async function submitWithScript(
  capability: Capability,
  script: string,
  { config, prompt, images, params, signal }: AdapterContext,
): Promise<{ taskId: string }> {
  const answer = await runSubmitScript({ capability, script, config, prompt, images, params, signal });
  // A script may return the id itself or an object that holds it: "abc" and { taskId: "abc" } both
  // give the task id "abc".
  const taskId = idOf(answer) || idOf(record(answer).taskId);
  if (!taskId) throw new Error("submit script must return a non-empty taskId");
  return { taskId };
}

function resultOf(capability: Capability, answer: unknown): GenerationResult {
  if (capability === "image") return { kind: "image", sources: normalizePluginImages(answer) };
  if (capability === "video") {
    const video = normalizeScriptVideo(answer);
    const source = "blob" in video ? video.blob : video.url;
    // The type named by the script goes before the one the Blob carries.
    return { kind: "video", source, mimeType: video.mimeType ?? (source instanceof Blob ? source.type : "") };
  }
  const { b64_json, data, url } = record(answer);
  // The first usable form wins: a Blob, plain text, then b64_json, data and url. An object with
  // both data and url is therefore read from data.
  const source = answer instanceof Blob ? answer : textOf(answer) || textOf(b64_json) || textOf(data) || textOf(url);
  return { kind: "audio", source, mimeType: source instanceof Blob ? source.type : "" };
}

/** The answer of a query script, which is the user's own and may say anything. */
export function readScriptAnswer(capability: Capability, answer: unknown): RemoteQueryResult {
  // typeof null is "object" too, hence the second test.
  if (typeof answer !== "object" || answer === null) throw new Error("query script must return an object");
  const { status, phase, progress, result, error } = record(answer);
  if (status === "succeeded") {
    if (!result) throw new Error("succeeded task must return result");
    return { status, result: resultOf(capability, result) };
  }
  if (status === "failed") {
    // A failure without a text is refused, because the text is all that the caller learns about
    // it.
    if (!textOf(error)) throw new Error("failed task must return error");
    return { status, error: textOf(error), hasNoResult: true };
  }
  if (status !== "pending") throw new Error("query script must return status pending, succeeded, or failed");
  if (phase !== undefined && phase !== "queued" && phase !== "running") {
    throw new Error("pending task phase must be queued or running");
  }
  if (progress === undefined) return { status, phase };
  // Number.isFinite doesn't convert, so the text "50" is refused like NaN and Infinity.
  if (!Number.isFinite(progress)) throw new Error("pending task progress must be a number");
  // Kept within 0 and 100: 140 becomes 100 and -5 becomes 0. A fraction isn't scaled, so 0.5 stays
  // 0.5.
  return { status, phase, progress: Math.min(100, Math.max(0, Number(progress))) };
}

export async function queryWithScript(
  capability: Capability,
  script: string,
  { config, taskId, signal }: { config: AiConfig; taskId: string; signal: AbortSignal },
): Promise<RemoteQueryResult> {
  return readScriptAnswer(capability, await runQueryScript({ capability, script, config, taskId, signal }));
}
