import { messageOf } from "../../lib/message-of.ts";
import { isForRoom } from "../../lib/storage/no-room.ts";
import { type MessageKey, translate } from "../../ui/i18n/runtime.ts";
import type { PendingSubmissionError } from "../adapters/contract.ts";
import { NOT_ORDERED } from "../shared/errors.ts";
import { record } from "../shared/json.ts";
import { withoutKeys } from "../shared/sent-keys.ts";

const DEPTH = 5;
const NETWORK_ERROR_CODES = ["ERR_NETWORK", "ECONNABORTED", "ETIMEDOUT", "ECONNRESET", "ENETUNREACH", "EAI_AGAIN"];
/** How the host tells that it got no answer, or that the page got none of the host. */
const HOST_CODES = [
  "managed_gateway_unavailable",
  "managed_request_timeout",
  "managed_request_aborted",
  "host_connection_lost",
];
const SIGNED_OUT = ["signed_out", "session_revoked", "invalid_auth_session", "managed_request_aborted"];
const NETWORK_MESSAGE = /failed to fetch|network error|network request failed|load failed/i;
const NETWORK_TYPE_ERROR = /fetch|network|load failed/i;
/** A gateway that gave up waiting: what lies behind it may have accepted the request all the same. */
const GATEWAY_TIMEOUTS = [504, 524];

/** The error with what caused it: services put what the network said into words for the user. */
function withCauses(error: unknown): unknown[] {
  const found: unknown[] = [];
  for (let current = error; current && found.length < DEPTH; current = record(current).cause) found.push(current);
  return found;
}

const hasCode = (error: unknown, codes: readonly string[]) =>
  withCauses(error).some((one) => codes.includes(String(record(one).code)));

/** The status with which the service answered, if it did. */
function answeredStatus(error: unknown): number | undefined {
  const statuses = withCauses(error).flatMap((one) => [record(one).status, record(record(one).response).status]);
  return statuses.find((status): status is number => typeof status === "number" && status >= 400);
}

/** Nobody answered, so nobody knows what became of the request. */
export function isNetworkFailure(error: unknown): boolean {
  const status = answeredStatus(error);
  if (status) return GATEWAY_TIMEOUTS.includes(status);
  return withCauses(error).some((one) => {
    const { code, message } = record(one);
    const text = typeof message === "string" ? message : "";
    return (
      NETWORK_ERROR_CODES.includes(String(code)) ||
      HOST_CODES.includes(String(code)) ||
      NETWORK_MESSAGE.test(text) ||
      (one instanceof TypeError && NETWORK_TYPE_ERROR.test(text))
    );
  });
}

/** The service is too busy to answer now. */
export function isRetryableStatus(error: unknown): boolean {
  const status = answeredStatus(error) ?? 0;
  return status === 429 || status >= 500;
}

const HELD_BACK = [
  ...["cloud_request_failed", "invalid_cloud_response", "account_refresh_failed", "secure_storage_unavailable"],
  ...["managed_file_unavailable", NOT_ORDERED],
];
/**
 * The cloud let nothing through to the plan's models, or the user has quit: nothing was ordered, and a question can be
 * asked again.
 */
export const wasHeldBack = (error: unknown): boolean => hasCode(error, HELD_BACK);

/** The page's database has no room for it. */
export const isWithoutRoom = (error: unknown): boolean => withCauses(error).some(isForRoom);

/** Nobody is signed in any more whose plan could be asked. */
export const isSignedOut = (error: unknown): boolean => hasCode(error, SIGNED_OUT);

/** It gave up waiting for the request, knows the order already, or a gateway lost its asker: none of them refuses. */
const IN_DOUBT = [408, 409, 499];

/** Whether an order that failed so is surely not at work anywhere: it was refused, or never left. */
export function wasNeverTaken(error: unknown): boolean {
  const status = answeredStatus(error) ?? 0;
  const isRefusal = status >= 400 && status < 500 && !IN_DOUBT.includes(status);
  return isRefusal || isSignedOut(error) || wasHeldBack(error);
}

/** The service doesn't know what it was asked for, or not any more. */
export const isUnknownThere = (error: unknown): boolean => [404, 410].includes(answeredStatus(error) ?? 0);

/** The address of a result leads nowhere any more; storage services refuse those that have run out. */
export const isGoneThere = (error: unknown): boolean => [403, 404, 410].includes(answeredStatus(error) ?? 0);

export const isPendingSubmission = (error: unknown): error is PendingSubmissionError =>
  record(error).idempotencyPending === true;

const FAL_CODE = /^(fal_[a-z0-9_-]+)(?:$|:)/;
const FAL_GROUPS: readonly [RegExp, MessageKey][] = [
  [/^fal_http_\d+$/, "falGenerationErrors.http"],
  [/^fal_transport_/, "falGenerationErrors.transport"],
  [/^fal_model_/, "falGenerationErrors.model"],
  [/^fal_options_/, "falGenerationErrors.options"],
  [/^fal_mask_unsupported$/, "falGenerationErrors.mask"],
  [/^fal_target_unsupported$/, "falGenerationErrors.target"],
  [/^fal_network_error$/, "falGenerationErrors.network"],
  [/^fal_channel_invalid$/, "falGenerationErrors.channel"],
  [/^fal_output_invalid$/, "falGenerationErrors.output"],
  [/^fal_(?:missing_request_id|invalid_queue_status)$/, "falGenerationErrors.queue"],
  [/^fal_request_failed$/, "falGenerationErrors.request"],
  [/^fal_media_read_failed$/, "falGenerationErrors.mediaRead"],
  [/^fal_media_bytes$/, "falGenerationErrors.mediaBytes"],
  [/^fal_media_type$/, "falGenerationErrors.mediaType"],
  [/^fal_media_dimensions$/, "falGenerationErrors.mediaDimensions"],
  [/^fal_media_ratio$/, "falGenerationErrors.mediaRatio"],
  [/^fal_unsupported_media$/, "falGenerationErrors.unsupportedMedia"],
  [/^fal_(?:missing_reference|extra_references)$/, "falGenerationErrors.references"],
];

/** A service may repeat the whole request, with its pictures, where it says what is wrong with it. */
const LONGEST_MESSAGE = 2_000;

/** The words for the user of whatever ended a generation. */
export function formatGenerationError(error: unknown): string {
  const message = withoutKeys(messageOf(error)).slice(0, LONGEST_MESSAGE);
  const code = FAL_CODE.exec(message)?.[1];
  if (!code) return message;
  const refusal = code.startsWith("fal_http_") ? message.slice(code.length + 1) : "";
  const key = FAL_GROUPS.find(([pattern]) => pattern.test(code))?.[1] ?? "falGenerationErrors.input";
  return `${translate(key, { status: /\d+$/.exec(code)?.[0] ?? "" })} (${code})${refusal}`;
}

/** A finished result that didn't arrive, or couldn't be kept, and may do so in a moment. */
export class TemporaryDeliveryError extends Error {
  override name = "TemporaryDeliveryError";
  /** The network is away, or the service busy: that passes by itself, however long it takes. */
  readonly isOutside: boolean;

  constructor(cause: unknown, { isOutside = false } = {}) {
    super(messageOf(cause), { cause });
    this.isOutside = isOutside;
  }
}
