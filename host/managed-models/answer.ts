import type { ManagedModelRequest, ManagedModelResponse } from "#lib/desktop/managed-models.ts";
import { ManagedFailure } from "./failure.ts";
import type { MediaFiles } from "./media-files.ts";
import { LIMITS } from "./rules.ts";

const HEADERS = ["content-type", "content-length", "x-request-id", "openai-request-id"];
const TEXTUAL = /json|text|xml|javascript|event-stream/i;
const OUT_OF_CREDITS = /quota|credit|insufficient/i;
/** Whether the gateway refuses a request, with 403, because the plan has no credits left. */
export const isOutOfCredits = (text: string): boolean => OUT_OF_CREDITS.test(text);

/** A longer film goes through a file. */
const LONGEST_IN_MEMORY = 64 * 2 ** 20;

/** What the page gets of the gateway's answer: an error status is one, too. */
export async function readAnswer(
  { id, timeoutClass }: ManagedModelRequest,
  response: Response,
  files: MediaFiles,
): Promise<ManagedModelResponse> {
  const { status, statusText } = response;
  const headers = Object.fromEntries([...response.headers].filter(([name]) => HEADERS.includes(name)));
  const contentType = headers["content-type"] ?? "application/octet-stream";
  if (!response.body) throw new ManagedFailure("managed_invalid_response");
  const isTextual = TEXTUAL.test(contentType);
  const isFilm = timeoutClass === "video" && !isTextual;
  const limit = isFilm ? LONGEST_IN_MEMORY : LIMITS[timeoutClass].answered;

  const parts: Uint8Array[] = [];
  let length = 0;
  const reader = response.body.values() as AsyncIterableIterator<Uint8Array>;
  for (let next = await reader.next(); !next.done; next = await reader.next()) {
    parts.push(next.value);
    length += next.value.length;
    if (length <= limit) continue;
    if (!isFilm) {
      await reader.return?.();
      throw new ManagedFailure("managed_response_too_large");
    }
    const file = await files.keep(allOf(parts, reader));
    return { id, status, statusText, headers, body: { kind: "temporary-file", ...file, contentType } };
  }
  const bytes = Buffer.concat(parts, length);
  // Only then: to read a film as a text takes seconds.
  if (status === 403 && isOutOfCredits(bytes.toString("utf8"))) throw new ManagedFailure("managed_quota_exhausted");
  const body = isTextual
    ? ({ kind: "text", value: new TextDecoder().decode(bytes) } as const)
    : ({ kind: "bytes", value: new Uint8Array(bytes.buffer, bytes.byteOffset, length), contentType } as const);
  return { id, status, statusText, headers, body };
}

async function* allOf(first: Uint8Array[], rest: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  // Each is let go when it is written.
  for (let part = first.shift(); part; part = first.shift()) yield part;
  yield* rest;
}
