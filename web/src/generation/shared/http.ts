import axios, { AxiosError, AxiosHeaders, type AxiosRequestConfig, CanceledError, isAxiosError } from "axios";
import { providersAreLetIn } from "../config/let-in-providers.ts";
import { assertOrdersOpen } from "../tasks/last-orders.ts";
import { assertNoPage } from "./errors.ts";
import { sendOnce } from "./send-once.ts";
import { noteKey, withoutKeys } from "./sent-keys.ts";

const strikeKeys = (data: unknown): unknown =>
  data === undefined || data instanceof ArrayBuffer ? data : JSON.parse(withoutKeys(JSON.stringify(data)));

/**
 * The error of the client carries the whole request with its key in the headers, and whatever logs an error logs
 * its parts too: only what the answer said is kept.
 */
async function withoutRequest(error: unknown, isFile: boolean): Promise<unknown> {
  if (!isAxiosError(error)) return error;
  const { message, code, response, cause } = error;
  if (axios.isCancel(error)) return new CanceledError(message);
  const clean = new AxiosError(message, code);
  clean.cause = cause;
  clean.status = response?.status;
  if (response) {
    const { status, statusText, headers } = response;
    const data: unknown = isFile ? await new Response(response.data as BodyInit).text() : response.data;
    clean.response = { data: strikeKeys(data), status, statusText, headers, config: { headers: new AxiosHeaders() } };
  }
  return clean;
}

const isOrder = ({ method }: AxiosRequestConfig): boolean => method?.toLowerCase() === "post";

/** With less the browser takes in no long file by itself, and says that the network is lost. */
const ROOM_FOR_FILES = 5_000_000_000;

/** As bytes a file comes in all the same; but several long ones at once would be lost like that. */
async function fileType(): Promise<"blob" | "arraybuffer"> {
  const free = await window.lumavane?.tasks.freeSpace().catch(() => undefined);
  return free !== undefined && free < ROOM_FOR_FILES ? "arraybuffer" : "blob";
}

/** Sends one request from the page, only once, since it may cost, and answers with the body, whatever it is. */
export async function sendAny<T = unknown>(request: AxiosRequestConfig): Promise<T> {
  await providersAreLetIn();
  const isFile = request.responseType === "blob";
  const responseType = isFile ? await fileType() : request.responseType;
  if (isOrder(request)) assertOrdersOpen();
  try {
    const sent = { ...request, responseType, ...(isOrder(request) && { adapter: sendOnce }) };
    const { data, headers } = await axios.request(sent);
    return isFile ? (new Blob([data], { type: String(headers["content-type"] ?? "") }) as T) : data;
  } catch (error) {
    throw await withoutRequest(error, isFile);
  }
}

/** Sends one request to a service, which never answers with a web page. */
export async function sendRequest<T = unknown>(request: AxiosRequestConfig): Promise<T> {
  const data = await sendAny<T>(request);
  if (!request.responseType) assertNoPage(data, { isOrder: isOrder(request) });
  return data;
}

/** A key is often pasted with a blank before it. */
export const bearer = (apiKey: string): { Authorization: string } => ({
  Authorization: `Bearer ${noteKey(apiKey).trim()}`,
});
export const JSON_TYPE = { "Content-Type": "application/json" } as const;
