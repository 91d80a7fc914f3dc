/** One part of a form, a file with its bytes as base64. */
export type FormPart =
  { name: string; value: string } | { name: string; filename: string; type: string; size: number; base64: string };

/** A request as a stand-in sees and logs it. */
export interface StandInRequest {
  method: string;
  path: string;
  query: Record<string, string>;
  headers: Record<string, string>;
  /** The key that came with it, whatever header it came in. */
  key: string;
  /** Parsed JSON, the parts of a form, or a text. */
  body: unknown;
}

export interface StandInReply {
  status?: number;
  headers?: Record<string, string>;
  /** A record is sent as JSON, a list of texts piece by piece. */
  body?: unknown;
  /** Milliseconds between the texts of such a list, and before any other answer. */
  pause?: number | undefined;
  /** The connection is cut, at once or after a while, or left open without a word, in place of an answer. */
  lost?: "cut" | "late" | "silent";
}

/** Plays one outside service; answers nothing for the paths of others. */
export type StandInService = (request: StandInRequest, origin: string) => StandInReply | undefined;

export const fieldOf = (body: unknown, name: string): unknown => {
  if (Array.isArray(body))
    return (body as FormPart[]).flatMap((part) => ("value" in part && part.name === name ? part.value : []))[0];
  return typeof body === "object" && body !== null ? Reflect.get(body, name) : undefined;
};
