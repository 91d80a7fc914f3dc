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
function withoutRequest(error: unknown, isFile: boolean): unknown {
  if (!isAxiosError(error)) return error;
  const { message, code, response, cause } = error;
  if (axios.isCancel(error)) return new CanceledError(message);
  const clean = new AxiosError(message, code);
  clean.cause = cause;
  clean.status = response?.status;
  if (response) {
    const { status, statusText, headers } = response;
    const data: unknown = isFile ? new TextDecoder().decode(response.data as ArrayBuffer) : response.data;
    clean.response = { data: strikeKeys(data), status, statusText, headers, config: { headers: new AxiosHeaders() } };
  }
  return clean;
}

const isOrder = ({ method }: AxiosRequestConfig): boolean => method?.toLowerCase() === "post";

/**
 * Sends one request from the page and answers with the body, whatever it is. A file is taken in as bytes: with less than
 * some four gigabytes free on the disk the browser takes in no long one by itself, and asked again a service may charge
 * again.
 */
export async function sendAny<T = unknown>(request: AxiosRequestConfig): Promise<T> {
  await providersAreLetIn();
  if (isOrder(request)) assertOrdersOpen();
  const isFile = request.responseType === "blob";
  try {
    const { data, headers } = await axios.request({
      ...request,
      ...(isOrder(request) && { adapter: sendOnce }),
      ...(isFile && { responseType: "arraybuffer" }),
    });
    return isFile ? (new Blob([data], { type: String(headers["content-type"] ?? "") }) as T) : data;
  } catch (error) {
    throw withoutRequest(error, isFile);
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
