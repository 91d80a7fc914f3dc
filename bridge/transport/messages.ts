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

/** Plain texts on the socket: the host asks to get all that is on its way, and hears that it was sent. */
export const ASK_FOR_ALL = "all?";
export const ALL_SENT = "all";

/** The message with which the relay hands its port to the page's own world. */
export const HANDSHAKE = "lumavane:bridge";

/** A message on its way through the page's threads, which hand its memory over to each other. */
export interface Frame {
  frame: ArrayBuffer;
  parcels: ArrayBuffer[];
}
