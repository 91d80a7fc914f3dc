/** What goes over the connection, in both directions. */
export type FromPage =
  | [kind: "call", id: number, channel: string, args: unknown[]]
  | [kind: "send", channel: string, args: unknown[]]
  | [kind: "answer", port: number, message: unknown]
  | [kind: "close", port: number];

export type ToPage =
  | [kind: "result", id: number, value: unknown]
  | [kind: "failure", id: number, message: string]
  | [kind: "push", channel: string, args: unknown[]]
  | [kind: "request", port: number, channel: string, message: unknown];

/** The message with which the relay hands its port to the page's own world. */
export const HANDSHAKE = "lumavane:bridge";

/** A message on its way through the page's threads, which hand its memory over to each other. */
export interface Frame {
  frame: ArrayBuffer;
  parcels: ArrayBuffer[];
}
