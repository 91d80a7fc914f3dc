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

/** A text of the host on the socket: the next frame answers this call, and has the parcels of these names. */
export interface Announcement {
  call: number;
  names: string[];
}

/** Bytes are taken in whole. A file is never held: the browser keeps it, and the host has it on disk. */
export const nameParcel = (isFile: boolean): string => `${isFile ? "file-" : ""}${crypto.randomUUID()}`;
export const isFileName = (name: string): boolean => name.startsWith("file-");

/** Before a name on the socket: the page can't send that file, which has changed perhaps since the user chose it. */
export const LOST = "lost:";
