import type {
  ManagedModelResponse,
  ManagedMultipartField,
  ManagedRequestBody,
} from "../../lib/desktop/managed-models.ts";
import type { LumavaneBridge } from "../../lib/desktop/types.ts";
import { useAccountStore } from "../sources/account-store.ts";
import { assertOrdersOpen } from "../tasks/last-orders.ts";
import { managedError, refusedBy, toManagedError } from "./errors.ts";

type ManagedBridge = NonNullable<LumavaneBridge["managedModels"]>;

export interface ManagedRequest {
  path: string;
  method?: "GET" | "POST" | "DELETE";
  /** Bytes and forms travel as they are, anything else as JSON. */
  body?: unknown;
  /** Chooses the limits of time and size. */
  timeoutClass: "text" | "image" | "audio" | "video";
  signal?: AbortSignal;
}

export function managedBridge(): ManagedBridge {
  const bridge = window.lumavane?.managedModels;
  if (!bridge) throw managedError("managed_desktop_required");
  return bridge;
}

const fieldOf = async (name: string, value: FormDataEntryValue): Promise<ManagedMultipartField> =>
  typeof value === "string"
    ? { kind: "text", name, value }
    : {
        kind: "bytes",
        name,
        value: new Uint8Array(await value.arrayBuffer()),
        filename: value.name || "upload",
        contentType: value.type || "application/octet-stream",
      };

/** No form passes the bridge: it goes in pieces, in the order of its fields. */
async function encodeBody(body: unknown): Promise<ManagedRequestBody | undefined> {
  if (body === undefined) return undefined;
  if (body instanceof Blob) {
    const value = new Uint8Array(await body.arrayBuffer());
    return { kind: "bytes", value, contentType: body.type || "application/octet-stream" };
  }
  if (!(body instanceof FormData)) return { kind: "json", value: JSON.stringify(body) };
  const fields = await Promise.all([...body].map(([name, value]) => fieldOf(name, value)));
  return { kind: "multipart", fields };
}

const REFRESH_MS = 60_000;
let refreshedAt = Number.NEGATIVE_INFINITY;

/** What was made has cost credits: the account shows it soon. */
function refreshAccount(): void {
  const now = performance.now();
  if (now - refreshedAt < REFRESH_MS) return;
  refreshedAt = now;
  useAccountStore
    .getState()
    .refresh()
    .catch(() => undefined);
}

const aborted = () => new DOMException("The operation was aborted", "AbortError");

/** Sends one request to the plan's models. The host adds what it takes to be let in. */
export async function sendManaged({
  path,
  method = "POST",
  body,
  timeoutClass,
  signal,
}: ManagedRequest): Promise<ManagedModelResponse> {
  const bridge = managedBridge();
  const encoded = await encodeBody(body);
  if (signal?.aborted) throw aborted();
  if (method === "POST") assertOrdersOpen();
  const id = crypto.randomUUID();
  const abort = () => void bridge.abort(id).catch(() => undefined);
  signal?.addEventListener("abort", abort, { once: true });
  try {
    const request = { id, path, method, headers: {}, timeoutClass, ...(encoded && { body: encoded }) };
    const response = await bridge.fetch(request);
    const { status, body: answer } = response;
    if (status < 200 || status >= 400) throw refusedBy(status, answer.kind === "text" ? answer.value : "");
    refreshAccount();
    return response;
  } catch (error) {
    throw signal?.aborted ? aborted() : toManagedError(error);
  } finally {
    signal?.removeEventListener("abort", abort);
  }
}

export async function askManaged(request: ManagedRequest): Promise<unknown> {
  const { body } = await sendManaged(request);
  if (body.kind !== "text") throw managedError("managed_invalid_response");
  try {
    return JSON.parse(body.value);
  } catch (error) {
    throw managedError("managed_invalid_response", error);
  }
}

type StoredFile = Extract<ManagedModelResponse["body"], { kind: "temporary-file" }>;

/** Fetches a long film from the host piece by piece; each goes out of the page's memory when it is there. */
async function readFile({ id, size, contentType }: StoredFile, signal?: AbortSignal): Promise<Blob> {
  const bridge = managedBridge();
  const pieces: Blob[] = [];
  try {
    for (let offset = 0; offset < size; ) {
      if (signal?.aborted) throw aborted();
      const piece = await bridge.readFile(id, offset);
      if (piece.length === 0) throw managedError("managed_file_unavailable");
      pieces.push(new Blob([piece as Uint8Array<ArrayBuffer>]));
      offset += piece.length;
    }
    return new Blob(pieces, { type: contentType });
  } catch (error) {
    throw toManagedError(error);
  } finally {
    // Asked for what lies behind its end, the host removes the file.
    void bridge.readFile(id, size).catch(() => undefined);
  }
}

export async function downloadManaged(request: ManagedRequest): Promise<Blob> {
  const { body, headers } = await sendManaged(request);
  if (body.kind === "temporary-file") return readFile(body, request.signal);
  if (body.kind === "text") return new Blob([body.value], { type: headers["content-type"] || "text/plain" });
  return new Blob([body.value as Uint8Array<ArrayBuffer>], { type: body.contentType });
}
