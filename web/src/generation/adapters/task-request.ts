import type { AxiosRequestConfig } from "axios";
import { translate } from "../../ui/i18n/runtime.ts";
import { toRequestError } from "../shared/errors.ts";
import { sendRequest } from "../shared/http.ts";
import type { AdapterQueryContext, RemoteQueryResult } from "./contract.ts";

/**
 * One request of a long task. It fails in the service's own words; whether the task waits or ends is decided by what
 * caused it.
 */
export async function askService(request: AxiosRequestConfig & { signal?: AbortSignal }): Promise<unknown> {
  try {
    return await sendRequest(request);
  } catch (error) {
    throw toRequestError(error, translate("apiErrors.requestFailed"), request.signal);
  }
}

export const failed = (error: string): RemoteQueryResult => ({ status: "failed", error });
/** The service says that the task has failed, and not only that it can't be read. */
export const failedForGood = (error: string): RemoteQueryResult => ({
  status: "failed",
  error,
  hasNoResult: true,
});
export const pending = (phase: "queued" | "running"): RemoteQueryResult => ({ status: "pending", phase });

/** A finished film, which whoever follows the task fetches from its address. */
export const finishedFilm = (source: string): RemoteQueryResult => ({
  status: "succeeded",
  result: { kind: "video", source, mimeType: "video/mp4" },
});

export type TaskQuestion = Pick<AdapterQueryContext, "config" | "taskId" | "signal">;
