/*
 * Decides which requests a page may send and gets them ready for `fetch`. checkRequest takes an
 * unknown value through the path patterns, the header list and the body's shape, and weighs the
 * body last, because sizeOf relies on the types that isBody has established. packBody then turns a
 * checked request into headers and a body, while requestedModel reads the model's name out of it.
 * Nothing is repaired on the way: what doesn't fit is thrown as a ManagedFailure.
 */
import { fieldsOf, isFilledText, isText } from "#lib/agent/plain.ts";
import type { ManagedModelRequest, ManagedMultipartField, ManagedRequestBody } from "#lib/desktop/managed-models.ts";
import { ManagedFailure } from "./failure.ts";

const MIB = 2 ** 20;

/** What the classes of requests may take: time for the whole of it, and the sizes of what is sent and answered. */
export const LIMITS = {
  text: { ms: 120_000, sent: 2 * MIB, answered: 16 * MIB },
  image: { ms: 300_000, sent: 32 * MIB, answered: 64 * MIB },
  audio: { ms: 300_000, sent: 8 * MIB, answered: 64 * MIB },
  /** Only its texts have that limit: a film may be as long as it likes. */
  video: { ms: 1_800_000, sent: 8 * MIB, answered: 16 * MIB },
} as const;

/**
 * One to 128 characters, of which the first is a letter or digit.
 */
const REQUEST_ID = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/;
/**
 * In lower case, as checkRequest lowers a name before it looks here. A header outside the list,
 * such as `authorization`, refuses the whole request.
 */
const HEADERS = ["accept", "content-type", "idempotency-key", "openai-beta", "x-request-id"];

const POSTS = [
  "/v1/responses",
  "/v1/chat/completions",
  "/v1/images/generations",
  "/v1/images/edits",
  "/v1/audio/speech",
  "/v1/videos",
  "/v1/media/tasks",
];
const ASSET = /^\/v1\/assets\/(?:upload|[A-Za-z0-9-]+\/(?:content|complete))$/;
const RECOVERY = /^\/v1\/media\/tasks\/[A-Za-z0-9-]+\/recover$/;
/**
 * The optional end lets a GET ask for a video or task itself as well as for its content.
 */
const READ = /^\/v1\/(?:videos\/[A-Za-z0-9._-]+|media\/tasks\/[A-Za-z0-9-]+)(?:\/content)?$/;
/**
 * Without that end, so a DELETE of `/v1/videos/a/content` is refused.
 */
const REMOVED = /^\/v1\/videos\/[A-Za-z0-9._-]+$/;

function isAllowed(method: unknown, path: string): boolean {
  // Needed before the patterns: their ids may contain dots, so `/v1/videos/..` would match READ
  // and then resolve to another path.
  if (/[?#\\]|\.\./.test(path)) return false;
  if (method === "POST") return POSTS.includes(path) || ASSET.test(path) || RECOVERY.test(path);
  return (method === "GET" && READ.test(path)) || (method === "DELETE" && REMOVED.test(path));
}

/** Media that a generation refers to: these go to the cloud itself. */
export const isAssetTransfer = ({ method, path }: ManagedModelRequest): boolean =>
  method === "POST" && ASSET.test(path);
/** What costs something says for which model. */
export const needsModel = ({ method, path }: ManagedModelRequest): boolean =>
  method === "POST" && !ASSET.test(path) && !RECOVERY.test(path);

const isBytes = (value: unknown): value is Uint8Array => value instanceof Uint8Array;
/**
 * Counts UTF-8 bytes, not characters: "é" has a length of 1 but weighs 2.
 */
const lengthOf = (text: string) => Buffer.byteLength(text);
/**
 * A line break would end a header's value early, so header texts, content types of bytes and field
 * names are tested for it.
 */
const isPlain = (text: string) => !/[\r\n]/.test(text);

/** The request as the page sent it, when it is one that pages may send. A wrong field refuses it whole. */
export function checkRequest(value: unknown): ManagedModelRequest {
  const { id, method, path, headers, body, timeoutClass } = fieldsOf(value) ?? {};
  // Missing headers count as none, while headers that aren't an object give undefined and are
  // refused below.
  const names = fieldsOf(headers ?? {});
  const isValid =
    isText(id) &&
    REQUEST_ID.test(id) &&
    isText(path) &&
    isAllowed(method, path) &&
    isText(timeoutClass) &&
    Object.hasOwn(LIMITS, timeoutClass) &&
    names !== undefined &&
    Object.entries(names).every(
      ([name, text]) => HEADERS.includes(name.toLowerCase()) && isText(text) && isPlain(text),
    ) &&
    (body === undefined || (method === "POST" && isBody(body)));
  if (!isValid) throw new ManagedFailure("managed_invalid_request");
  // A shallow copy: the body stays the page's own object, and headers are an object from here on,
  // even if none were sent.
  const request = { ...(value as ManagedModelRequest), headers: (names ?? {}) as Record<string, string> };
  // A body of exactly the limit passes: for `text` that is 2,097,152 bytes, and one more is
  // refused.
  if (sizeOf(request.body) > LIMITS[request.timeoutClass].sent) throw new ManagedFailure("managed_request_too_large");
  return request;
}

function isBody(value: unknown): value is ManagedRequestBody {
  const body = fieldsOf(value) ?? {};
  if (body.kind === "text" || body.kind === "json") return isText(body.value);
  if (body.kind === "bytes") return isBytes(body.value) && isText(body.contentType) && isPlain(body.contentType);
  return body.kind === "multipart" && Array.isArray(body.fields) && body.fields.every(isField);
}

function isField(value: unknown): value is ManagedMultipartField {
  const { kind, name, value: content, filename, contentType } = fieldsOf(value) ?? {};
  if (!isFilledText(name) || !isPlain(name)) return false;
  return kind === "text" ? isText(content) : isBytes(content) && isText(filename) && isText(contentType);
}

/**
 * The weight of the contents alone; the boundaries and part headers that a form adds when sent
 * aren't counted. A text field "model" with the value "abc" weighs 5 + 3 = 8.
 */
function sizeOf(body: ManagedRequestBody | undefined): number {
  if (!body) return 0;
  if (body.kind === "bytes") return body.value.length;
  if (body.kind !== "multipart") return lengthOf(body.value);
  const sizes = body.fields.map((field) =>
    field.kind === "text"
      ? lengthOf(field.name) + lengthOf(field.value)
      : lengthOf(field.name) + field.value.length + lengthOf(field.filename) + lengthOf(field.contentType),
  );
  return sizes.reduce((sum, size) => sum + size, 0);
}

export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new ManagedFailure("managed_invalid_request");
  }
}

/**
 * Gives undefined when no model is named as text, but throws when a JSON body can't be parsed. In
 * a form the first text field called "model" counts.
 */
export function requestedModel(body: ManagedRequestBody | undefined): string | undefined {
  if (body?.kind === "json") {
    const model = fieldsOf(parseJson(body.value))?.model;
    return isText(model) ? model : undefined;
  }
  if (body?.kind !== "multipart") return undefined;
  const field = body.fields.find((one) => one.kind === "text" && one.name === "model");
  return field?.kind === "text" ? field.value : undefined;
}

/** The body as it is sent, with the headers that go with it. */
export function packBody({ headers, body }: ManagedModelRequest): { headers: Headers; body?: RequestInit["body"] } {
  const sent = new Headers(headers);
  if (!body) return { headers: sent };
  if (body.kind === "multipart") {
    // The form sets its own, with its boundary.
    sent.delete("content-type");
    const form = new FormData();
    for (const field of body.fields) {
      if (field.kind === "text") form.append(field.name, field.value);
      else {
        const file = new Blob([field.value as Uint8Array<ArrayBuffer>], { type: field.contentType });
        form.append(field.name, file, field.filename);
      }
    }
    return { headers: sent, body: form };
  }
  if (body.kind === "json") {
    // Parsed just to refuse broken JSON; what is sent is the page's text, unchanged.
    parseJson(body.value);
    sent.set("content-type", "application/json");
  } else if (body.kind === "bytes") sent.set("content-type", body.contentType);
  return { headers: sent, body: body.value as RequestInit["body"] };
}
