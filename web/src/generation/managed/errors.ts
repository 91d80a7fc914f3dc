/*
 * Turns the failure codes of the host and the refusals of the gateway into a RequestError in the
 * user's language. A thrown error goes through toManagedError, an HTTP answer through refusedBy,
 * and both find their words in one table. A recognised code stays on the error beside its text, so
 * callers can still tell apart failures that read the same.
 */
import type { ManagedModelErrorCode } from "../../lib/desktop/managed-models.ts";
import { type MessageKey, translate } from "../../ui/i18n/runtime.ts";
import { normalizeRequestError, RequestError } from "../shared/errors.ts";
import { parseJson, record, textOf } from "../shared/json.ts";

type Code = ManagedModelErrorCode | "managed_desktop_required" | "host_connection_lost";

const UNAVAILABLE = "config.credentialMode.catalogUnavailable";
const WORDS: Readonly<Record<Code, MessageKey>> = {
  managed_quota_exhausted: "config.managed.quotaExhausted",
  managed_request_too_large: "config.managed.requestTooLarge",
  managed_invalid_request: "config.managed.requestRefused",
  managed_response_too_large: "config.managed.resultLost",
  managed_file_unavailable: "config.managed.resultLost",
  managed_desktop_required: "config.credentialMode.desktopOnly",
  managed_gateway_not_configured: "config.credentialMode.desktopOnly",
  managed_request_timeout: UNAVAILABLE,
  managed_gateway_unavailable: UNAVAILABLE,
  managed_invalid_response: UNAVAILABLE,
  cloud_request_failed: UNAVAILABLE,
  invalid_cloud_response: UNAVAILABLE,
  host_connection_lost: UNAVAILABLE,
  duplicate_managed_request_id: UNAVAILABLE,
  invalid_referral_payload: UNAVAILABLE,
  managed_request_aborted: "apiErrors.requestCanceled",
  signed_out: "config.credentialMode.accountRequired",
  invalid_auth_session: "config.credentialMode.accountRequired",
  session_revoked: "config.account.errors.session_revoked",
  account_refresh_failed: "config.account.errors.account_refresh_failed",
  secure_storage_unavailable: "config.account.errors.secure_storage_unavailable",
};
/**
 * Looks at own keys alone, so a text such as "toString" isn't taken for a code, as it would be
 * with `in`.
 */
const isKnown = (code: string): code is Code => Object.hasOwn(WORDS, code);

/** The words for a code of the host; nothing for any other text. */
export const managedFailureText = (code: string): string | undefined =>
  isKnown(code) ? translate(WORDS[code]) : undefined;

export const managedError = (code: Code, cause?: unknown): RequestError =>
  new RequestError(translate(WORDS[code]), { code, cause });

/** The host tells what failed as a code, in the message of its error or beside it. */
export function toManagedError(error: unknown): unknown {
  const { code, message } = record(error);
  // An unknown code doesn't hide a known message: an Error without a code whose message is
  // "managed_quota_exhausted" is still recognised.
  const known = [code, message].map(textOf).find(isKnown);
  // An unknown error goes back as the same object; a known one is kept as the cause.
  return known ? managedError(known, error) : error;
}

/** What the gateway says of a request that it has refused. */
export function refusedBy(status: number, text: string): RequestError {
  const body = parseJson(text);
  const { error, message } = record(body);
  // The raw text counts only when it didn't parse. JSON without any of these fields yields "",
  // which ends in the general text below.
  const said = textOf(error) || textOf(record(error).message) || textOf(message) || (body === undefined ? text : "");
  if (isKnown(said)) return new RequestError(translate(WORDS[said]), { code: said, status });
  // What stands before the gateway answers with whole pages.
  const words = said && normalizeRequestError(new Error(said), said);
  return new RequestError(words || translate(UNAVAILABLE), { status });
}
