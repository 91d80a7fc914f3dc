import axios, { AxiosError, AxiosHeaders, type AxiosRequestConfig, CanceledError, isAxiosError } from "axios";
import { assertNoPage } from "./errors.ts";
import { sendOnce } from "./send-once.ts";
import { noteKey, withoutKeys } from "./sent-keys.ts";

const strikeKeys = (data: unknown): unknown =>
  data === undefined || data instanceof ArrayBuffer ? data : JSON.parse(withoutKeys(JSON.stringify(data)));

/**
 * The error of the client carries the whole request with its key in the headers, and whatever logs an error logs
 * its parts too: only what the answer said is kept.
 */
async function withoutRequest(error: unknown): Promise<unknown> {
  if (!isAxiosError(error)) return error;
  const { message, code, response, cause } = error;
  if (axios.isCancel(error)) return new CanceledError(message);
  const clean = new AxiosError(message, code);
  clean.cause = cause;
  clean.status = response?.status;
  if (response) {
    const { status, statusText, headers } = response;
    const data: unknown = response.data instanceof Blob ? await response.data.text() : response.data;
    clean.response = { data: strikeKeys(data), status, statusText, headers, config: { headers: new AxiosHeaders() } };
  }
  return clean;
}

/** Sends one request from the page and answers with the body. */
export async function sendRequest<T = unknown>(request: AxiosRequestConfig): Promise<T> {
  const isOrder = request.method?.toLowerCase() === "post";
  try {
    const { data } = await axios.request<T>({ ...request, ...(isOrder && { adapter: sendOnce }) });
    if (!request.responseType) assertNoPage(data, { isOrder });
    return data;
  } catch (error) {
    throw await withoutRequest(error);
  }
}

export const bearer = (apiKey: string): { Authorization: string } => ({ Authorization: `Bearer ${noteKey(apiKey)}` });
export const JSON_TYPE = { "Content-Type": "application/json" } as const;
