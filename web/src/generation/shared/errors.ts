import type { AxiosError } from "axios";
import { translate } from "../../ui/i18n/runtime.ts";
import { parseJson, record } from "./json.ts";
import { withoutKeys } from "./sent-keys.ts";

/** The client marks its errors. Asked like this, it needn't be loaded before the first request. */
const isAxiosError = (error: unknown): error is AxiosError => record(error).isAxiosError === true;

interface ErrorFacts {
  code?: string;
  status?: number;
}

/** A failed request in words for the user. What failed is its cause, with the code and status repeated here. */
export class RequestError extends Error {
  override name = "RequestError";
  readonly code?: string;
  readonly status?: number;

  constructor(message: string, { cause, ...facts }: ErrorFacts & { cause?: unknown } = {}) {
    super(withoutKeys(message), { cause });
    const known = factsOf(cause);
    this.code = facts.code ?? known.code;
    this.status = facts.status ?? known.status;
  }
}

/** Without them the result would have nothing to do with what is connected, and be paid for all the same. */
export const unknownReferences = (model: string): RequestError =>
  new RequestError(translate("apiErrors.hiapiReferencesUnknown", { model }));

function factsOf(error: unknown): ErrorFacts {
  if (typeof error !== "object" || error === null) return {};
  const { code, status } = error as Record<string, unknown>;
  const answered = isAxiosError(error) ? error.response?.status : undefined;
  return {
    code: typeof code === "string" ? code : undefined,
    status: answered ?? (typeof status === "number" ? status : undefined),
  };
}

/** The words of the service in the places where services of the common format put them. */
export function providerErrorMessage(body: unknown): string {
  const { msg, error, response } = record(body);
  const found = [msg, record(error).message, record(record(response).error).message];
  return found.find((text): text is string => typeof text === "string" && text !== "") ?? "";
}

const PREVIEW = 120;
export const isHtml = (text: string) => /^\s*(?:<!doctype html|<html)/i.test(text);

export const visibleText = (html: string) =>
  html
    .replace(/<(style|script)\b[\s\S]*?(?:<\/\1>|$)/gi, " ")
    .replace(/<[^>]*(?:>|$)/g, " ")
    .replace(/\s+/g, " ")
    .trim()
    .slice(0, PREVIEW);

/** A readable message out of an answer's body, whatever its service's habits are. */
export function extractProviderMessage(body: unknown): string {
  if (typeof body === "string") return /^\s*[[{]/.test(body) ? extractProviderMessage(parseJson(body)) : "";
  if (Array.isArray(body)) return extractProviderMessage(body[0]);
  const { error, message, base_resp } = record(body);
  const further = [error, message, record(base_resp).status_msg];
  return (
    providerErrorMessage(body) ||
    (further.find((text): text is string => typeof text === "string" && text !== "") ?? "")
  );
}

export function httpStatusText(status: number | undefined, fallback: string): string {
  if (!status) return fallback;
  if (status === 401 || status === 403) return translate("apiErrors.authenticationFailed");
  if (status === 429) return translate("apiErrors.rateLimited");
  if (status === 404) return translate("apiErrors.notFound");
  if (status === 502) return translate("apiErrors.badGateway");
  if (status === 503) return translate("apiErrors.serviceBusy");
  return translate("apiErrors.httpFailed", { status });
}

export function videoHttpStatusText(status: number | undefined, fallback: string): string {
  if (!status) return fallback;
  if (status === 401 || status === 403) return translate("apiErrors.authenticationFailed");
  if (status === 429) return translate("apiErrors.rateLimited");
  return `${fallback}（${status}）`;
}

const CANCELED = "ERR_CANCELED";

/** True for every way in which a stopped request tells it. */
export function isAbort(error: unknown): boolean {
  const { name, code } = record(error);
  return name === "AbortError" || code === CANCELED;
}

/** How browsers tell that a connection failed, also one that broke while its answer was read. */
const isConnectionFailure = (error: Error) =>
  error instanceof TypeError && /failed to fetch|network error|load failed/i.test(error.message);

const pageError = (html: string): string => translate("apiErrors.htmlError", { preview: visibleText(html) });

/**
 * Refuses a web page that stands in place of an answer: the address leads to the service's site, or to where one signs
 * in to the network. What was only asked for may be asked again later, as after a lost connection.
 */
export function assertNoPage(answer: unknown, { isOrder = false } = {}): void {
  if (typeof answer !== "string" || !isHtml(answer)) return;
  throw new RequestError(pageError(answer), isOrder ? {} : { code: "ERR_NETWORK" });
}

type HttpText = (error: AxiosError, fallback: string) => string;

function describe(error: unknown, fallback: string, httpText: HttpText): string {
  if (isAbort(error)) return translate("apiErrors.requestCanceled");
  if (isAxiosError(error)) {
    if (!error.response && error.code === "ERR_NETWORK") return translate("apiErrors.requestFailed");
    return extractProviderMessage(error.response?.data) || httpText(error, fallback);
  }
  if (!(error instanceof Error)) return fallback;
  const { message } = error;
  if (isConnectionFailure(error)) return translate("apiErrors.requestFailed");
  if (isHtml(message)) return pageError(message);
  return extractProviderMessage(message) || message;
}

/** Whatever made a request fail, as one sentence for the node or dialog that made it. */
export const normalizeRequestError = (error: unknown, fallback: string): string =>
  describe(error, fallback, ({ response, message }) => httpStatusText(response?.status, "") || message || fallback);

/** The same for films, whose tables of statuses differ. */
export const normalizeVideoRequestError = (error: unknown, fallback: string): string =>
  describe(error, fallback, ({ response }) => videoHttpStatusText(response?.status, fallback));

/** The error that a public request ends with. A stopped request says so, whatever reason its signal was given. */
export function toRequestError(
  error: unknown,
  fallback: string,
  signal?: AbortSignal,
  normalize: typeof normalizeRequestError = normalizeRequestError,
): RequestError {
  if (!signal?.aborted && !isAbort(error)) return new RequestError(normalize(error, fallback), { cause: error });
  return new RequestError(translate("apiErrors.requestCanceled"), { cause: error, code: CANCELED });
}

/** The words of a failed answer whose body nobody has read yet. */
export async function readErrorResponse(response: Response, fallback: string): Promise<string> {
  const text = await response.text();
  const byStatus = () => httpStatusText(response.status, fallback);
  const body = parseJson(text);
  return (body === undefined ? text.slice(0, 300) : providerErrorMessage(body)) || byStatus();
}

export const isGoodCode = (code: unknown) =>
  code === undefined || code === null || /^(?:0|200|ok|success)$/i.test(String(code));

/** What an answer tells of a failure although its status says that all is well; else an empty text. */
export function toldFailure(answer: unknown): string {
  const { error, code, base_resp } = record(answer);
  const isFailure = error || !isGoodCode(code) || record(base_resp).status_code;
  return isFailure ? extractProviderMessage(answer) : "";
}

/** The error of an answer without what was asked for: the service may say why. */
export const missingIn = (answer: unknown, fallback: string): RequestError =>
  new RequestError(toldFailure(answer) || fallback);

export function assertResponsesPayload(body: unknown): void {
  const { code } = record(body);
  if (typeof code === "number" && !isGoodCode(code)) {
    throw new RequestError(extractProviderMessage(body) || translate("apiErrors.requestFailed"));
  }
  const failure = toldFailure(body);
  if (failure) throw new RequestError(failure);
}

export function assertGeminiPayload(body: unknown): void {
  const failure = toldFailure(body);
  if (failure) throw new RequestError(failure);
  const { blockReason } = record(record(body).promptFeedback);
  if (blockReason) throw new RequestError(translate("apiErrors.geminiRejected", { reason: String(blockReason) }));
}

export const failedAnswer = async (response: Response): Promise<RequestError> =>
  new RequestError(await readErrorResponse(response, translate("apiErrors.requestFailed")), {
    status: response.status,
  });

/** The code of what failed before its order went out. */
export const NOT_ORDERED = "not_ordered";
