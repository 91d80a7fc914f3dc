import { fieldsOf } from "#lib/agent/plain.ts";
import { CloudFailure } from "./failure.ts";

export interface CloudRequest {
  method?: "GET" | "POST" | "DELETE";
  /** Bytes go as they are, all else as JSON. */
  body?: object | Uint8Array;
  contentType?: string;
  token?: string;
  signal?: AbortSignal;
}

const SERVER_CODE = /^[a-z0-9_]{1,128}$/;

export const serverCodeOf = (text: string): string | null => {
  try {
    const error = fieldsOf(JSON.parse(text))?.error;
    return typeof error === "string" && SERVER_CODE.test(error) ? error : null;
  } catch {
    return null;
  }
};

/** One request to the cloud, and the JSON that it answers. */
export const createCloudRequests =
  (origin: string, send: typeof fetch) =>
  async (path: string, { method = "GET", body, contentType, token, signal }: CloudRequest = {}): Promise<unknown> => {
    const isBytes = body instanceof Uint8Array;
    const headers = {
      accept: "application/json",
      ...(body ? { "content-type": isBytes ? (contentType ?? "application/octet-stream") : "application/json" } : {}),
      ...(token ? { authorization: `Bearer ${token}` } : {}),
    };
    let response: Response;
    let text: string;
    try {
      response = await send(origin + path, {
        method,
        headers,
        // Whatever has a body holds keys or the user's own media: nobody else gets them.
        redirect: method === "POST" ? "error" : "follow",
        ...(body ? { body: (isBytes ? body : JSON.stringify(body)) as RequestInit["body"] } : {}),
        ...(signal ? { signal } : {}),
      });
      text = await response.text();
    } catch {
      throw new CloudFailure("cloud_request_failed");
    }
    if (!response.ok) throw new CloudFailure("cloud_request_failed", response.status, serverCodeOf(text));
    try {
      return JSON.parse(text);
    } catch {
      throw new CloudFailure("invalid_cloud_response", response.status);
    }
  };
