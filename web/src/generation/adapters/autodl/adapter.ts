/*
 * Runs AutoDL workflows as remote video tasks: a submission posts a validated body and yields a
 * task id, and a query turns the service's answer into pending, succeeded or failed. Both go
 * through callAutodl, which builds the address, adds the key and turns HTTP failures into a
 * RequestError with a redacted text. An answer that arrives is then judged by its own code and
 * status fields.
 */
import { isAxiosError } from "axios";
import { translate } from "../../../ui/i18n/runtime.ts";
import { isAbort, RequestError } from "../../shared/errors.ts";
import { JSON_TYPE, sendRequest } from "../../shared/http.ts";
import { idOf, list, record, textOf } from "../../shared/json.ts";
import { noteKey } from "../../shared/sent-keys.ts";
import type { AdapterContext, RemoteMediaAdapter, RemoteQueryResult } from "../contract.ts";
import { failed, failedForGood, pending } from "../task-request.ts";
import { isWebAddress, refuse, validateAutodlRequest } from "./request.ts";

const ROOTS = ["", "/api/v1", "/api/v1/comfyui"];

/** Users paste the service's root or its interface, with or without the last part. */
export function buildAutodlEndpoint(baseUrl: string, tail: string): string {
  const base = baseUrl.trim();
  // isWebAddress accepts only text that parses, so the URL constructor cannot throw here;
  // everything else ends in the one refusal below.
  const url = isWebAddress(base) ? new URL(base) : undefined;
  // Trailing slashes go first: "/api/v1/" becomes "/api/v1", and the "/" of a bare host becomes
  // the empty entry of ROOTS.
  const isKnown = url && ROOTS.includes(url.pathname.replace(/\/+$/, ""));
  // The raw text is tested because a lone "?" or "#" leaves the parsed search and hash empty.
  if (!isKnown || /[?#]/.test(base)) throw refuse("autodlGeneration.invalidEndpoint");
  return `${url.origin}/api/v1/comfyui/comfyui_workflow/${tail}`;
}

/** The service repeats what it was sent: neither the key nor the media may reach a node or a log. */
export function redactAutodlMessage(body: unknown, token: string, fallback: string): string {
  const { error, msg, message } = record(body);
  // The field error may be an object or a plain text, so its inner message is tried first and the
  // field itself last.
  const said = [record(error).message, msg, message, error].map(textOf).find(Boolean) ?? fallback;
  const secret = token.trim();
  // Replacing an empty string would put the marker between all characters, hence the check for a
  // blank token.
  const withoutToken = secret ? said.replaceAll(secret, "[redacted]") : said;
  return withoutToken.replace(/data:[^\s,"']*;base64,[\w+/=-]*/gi, "[media]");
}

function statusText(status: number | undefined): string {
  if (status === 401) return translate("autodlGeneration.unauthorized");
  if (status === 403) return translate("autodlGeneration.forbidden");
  return translate("autodlGeneration.requestFailed", { status: status ?? "network" });
}

interface Call {
  tail: string;
  data?: unknown;
}

async function callAutodl({ config, signal }: AdapterContext, { tail, data }: Call): Promise<Record<string, unknown>> {
  const token = noteKey(config.apiKey).trim();
  if (!token) throw refuse("autodlGeneration.missingKey");
  const url = buildAutodlEndpoint(config.baseUrl, tail);
  const headers = { Authorization: token, ...JSON_TYPE };
  try {
    // The presence of a body picks the method: submit passes one and posts, query passes none and
    // gets.
    return record(await sendRequest({ method: data ? "post" : "get", url, headers, data, signal }));
  } catch (error) {
    // An abort comes first, so that the caller sees its own reason and not the HTTP library's
    // error.
    if (signal?.aborted) throw signal.reason;
    if (isAbort(error) || !isAxiosError(error)) throw error;
    // A cut connection has no response: the status is then undefined, the text says "network", and
    // code still tells the cause.
    const { response, code } = error;
    const text = redactAutodlMessage(response?.data, token, statusText(response?.status));
    // The answer may hold the key, so that it is no cause to keep.
    throw new RequestError(text, { code, status: response?.status });
  }
}

const isSuccess = ({ code }: Record<string, unknown>) => code === "Success";

async function submit(context: AdapterContext): Promise<{ taskId: string }> {
  const { model, apiKey } = context.config;
  const data = validateAutodlRequest(context);
  const answer = await callAutodl(context, { tail: encodeURIComponent(model), data });
  const taskId = idOf(record(answer.data).task_id);
  if (!isSuccess(answer) || !taskId) {
    throw new RequestError(redactAutodlMessage(answer, apiKey, translate("autodlGeneration.protocolError")));
  }
  // Only the names of the fields are logged, since their values can be whole media files.
  const references = Object.keys(data).filter((field) => field.startsWith("ref_"));
  if (references.length > 0) {
    console.info(`[autodl] submit ${model} task=${taskId} fields=${references.join(",")}`);
  }
  return { taskId };
}

function finished(results: unknown): RemoteQueryResult {
  const films = list(results).map(record);
  const film = films.find(
    ({ type, output_type, url }) => type === "video" && output_type !== "preview" && isWebAddress(textOf(url)),
  );
  if (!film) return failed(translate("autodlGeneration.noVideo"));
  const mimeType = film.file_type === "webm" ? "video/webm" : "video/mp4";
  return { status: "succeeded", result: { kind: "video", source: textOf(film.url), mimeType } };
}

export function readAutodlResult(body: Record<string, unknown>, token: string): RemoteQueryResult {
  const unknown = translate("autodlGeneration.protocolError");
  if (!isSuccess(body)) return failed(redactAutodlMessage(body, token, unknown));
  const data = record(body.data);
  // Upper case makes "running" and "RUNNING" the same; an absent status falls to the default
  // branch.
  const status = textOf(data.status).toUpperCase();
  switch (status) {
    case "QUEUED":
      return pending("queued");
    case "RUNNING":
      return pending("running");
    case "SUCCESS":
    case "COMPLETED":
      return finished(data.results);
    default: {
      // Only FAILED is final. An unknown status is reported as a failure too, but without claiming
      // that no result exists.
      const hasNoResult = status === "FAILED";
      const fallback = hasNoResult ? translate("autodlGeneration.failed") : unknown;
      // The inner call supplies the fallback of the outer one: a message in data wins, then one in
      // the body, then the translated text.
      const error = redactAutodlMessage(data, token, redactAutodlMessage(body, token, fallback));
      return hasNoResult ? failedForGood(error) : failed(error);
    }
  }
}

export const autodlVideo: RemoteMediaAdapter = {
  id: "autodl.video",
  version: 1,
  modality: "video",
  execution: "remote_task",
  validate: (context) => void validateAutodlRequest(context),
  submit,
  async query(context) {
    const answer = await callAutodl(context, { tail: `result/${encodeURIComponent(context.taskId)}` });
    return readAutodlResult(answer, context.config.apiKey);
  },
};
