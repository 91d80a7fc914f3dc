import { isAxiosError } from "axios";
import type { FetchProxyRequest } from "../../../lib/desktop/network.ts";
import { fetchThroughHost } from "../../../project/media/host-fetch.ts";
import type { AiConfig } from "../../../types/ai-config.ts";
import { extractProviderMessage, RequestError } from "../../shared/errors.ts";
import { sendRequest } from "../../shared/http.ts";
import { list, parseJson, record, textOf } from "../../shared/json.ts";
import { noteKey } from "../../shared/sent-keys.ts";

const FAL_CODE = /^fal_[a-z_-]+(?:_\d+)?(?::|$)/;

/** Whatever failed, as one of the codes that the user's texts are chosen by. */
export function toFalError(error: unknown): unknown {
  const isCode = error instanceof Error && FAL_CODE.test(error.message);
  return isCode ? error : new RequestError("fal_request_failed", { cause: error });
}

function queueUrl(baseUrl: string, path: string): string {
  const url = URL.parse(baseUrl.trim());
  const isPlain = url && ["http:", "https:"].includes(url.protocol) && !url.username && !url.password;
  if (!isPlain || url.search || url.hash) throw new Error("fal_transport_base_url");
  return `${url.href.replace(/\/+$/, "")}${path}`;
}

interface Answer {
  status: number;
  body: string;
}

async function directly(
  { url, method, headers, body: data }: Omit<FetchProxyRequest, "id">,
  signal: AbortSignal | undefined,
): Promise<Answer> {
  try {
    const body = await sendRequest<string>({ url, method, headers, data, responseType: "text", signal });
    return { status: 200, body };
  } catch (error) {
    const status = isAxiosError(error) ? error.response?.status : undefined;
    if (!status) throw error;
    const body: unknown = isAxiosError(error) && error.response?.data;
    return { status, body: typeof body === "string" ? body : "" };
  }
}

/** Why the service refuses, such as a prompt that it doesn't draw or an account that is empty. */
function refusalIn(body: string): string {
  const { detail } = record(parseJson(body));
  const said = list(detail).map((one) => textOf(record(one).msg));
  const text = textOf(detail) || said.filter(Boolean).join("; ") || extractProviderMessage(body);
  return text && `: ${text}`;
}

interface QueueRequest {
  path: string;
  /** What is posted; without it the path is read. */
  input?: unknown;
  signal?: AbortSignal;
}

/** Sends one request to the queue, exactly once: a submission that is repeated is paid for again. */
export async function askFalQueue(
  { baseUrl, apiKey }: AiConfig,
  { path, input, signal }: QueueRequest,
): Promise<unknown> {
  signal?.throwIfAborted();
  const isPost = input !== undefined;
  const request = {
    url: queueUrl(baseUrl, path),
    method: isPost ? "POST" : "GET",
    headers: {
      Authorization: `Key ${noteKey(apiKey).trim()}`,
      Accept: "application/json",
      ...(isPost && { "Content-Type": "application/json" }),
    },
    ...(isPost && { body: JSON.stringify(input) }),
  };
  const host = window.lumavane?.agent;
  let answer: Answer;
  try {
    answer = host ? await fetchThroughHost(host, request, signal) : await directly(request, signal);
  } catch (cause) {
    if (signal?.aborted) throw signal.reason;
    throw new RequestError("fal_network_error", { cause, code: "ERR_NETWORK" });
  }
  const { status, body } = answer;
  if (status < 200 || status > 299) throw new RequestError(`fal_http_${status}${refusalIn(body)}`, { status });
  const data = parseJson(body);
  // Not the queue has answered, but whoever stands in between: it is asked again later.
  if (data === undefined && !isPost) throw new RequestError("fal_network_error", { code: "ERR_NETWORK" });
  return data;
}
