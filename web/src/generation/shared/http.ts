import axios, {
  AxiosError,
  AxiosHeaders,
  type AxiosRequestConfig,
  type AxiosResponse,
  CanceledError,
  isAxiosError,
} from "axios";
import { providersAreLetIn } from "../config/let-in-providers.ts";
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

const isOrder = ({ method }: AxiosRequestConfig): boolean => method?.toLowerCase() === "post";

async function send<T>(request: AxiosRequestConfig): Promise<AxiosResponse<T>> {
  await providersAreLetIn();
  try {
    return await axios.request<T>({ ...request, ...(isOrder(request) && { adapter: sendOnce }) });
  } catch (error) {
    throw await withoutRequest(error);
  }
}

/** Sends one request from the page and answers with the body, whatever it is. */
export const sendAny = async <T = unknown>(request: AxiosRequestConfig): Promise<T> => (await send<T>(request)).data;

/** Sends one request to a service, which never answers with a web page. */
export async function sendRequest<T = unknown>(request: AxiosRequestConfig): Promise<T> {
  const data = await sendAny<T>(request);
  if (!request.responseType) assertNoPage(data, { isOrder: isOrder(request) });
  return data;
}

/**
 * Fetches a finished file, which costs nothing. With less than some four gigabytes free on the disk the browser takes in
 * no long film as a file, and says that the network is lost. As bytes it does.
 */
export async function fetchFile(request: AxiosRequestConfig): Promise<Blob> {
  try {
    return (await send<Blob>({ ...request, responseType: "blob" })).data;
  } catch (error) {
    if (!isAxiosError(error) || error.code !== AxiosError.ERR_NETWORK) throw error;
    const { data, headers } = await send<ArrayBuffer>({ ...request, responseType: "arraybuffer" });
    return new Blob([data], { type: String(headers["content-type"] ?? "") });
  }
}

/** A key is often pasted with a blank before it. */
export const bearer = (apiKey: string): { Authorization: string } => ({
  Authorization: `Bearer ${noteKey(apiKey).trim()}`,
});
export const JSON_TYPE = { "Content-Type": "application/json" } as const;
