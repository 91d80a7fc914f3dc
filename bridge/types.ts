/** What the host hands to the bridge as it opens the window. */
export interface BridgeSetup {
  platform: string;
  /** A cloud address is set: the account and the managed models are there. */
  cloud: boolean;
}

/** The bridge's connection to the host. */
export interface BridgeTransport {
  /** Known at once, before any code of the page runs. */
  setup: BridgeSetup;
  /** Settles with the host's answer, or fails with an error whose message is the handler's own. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  /** Gives back the function that removes exactly this listener. */
  on(channel: string, listener: (...args: unknown[]) => void): () => void;
  /** Requests that carry a port of their own for the one answer. */
  onPort(channel: string, listener: (message: unknown, port: ReplyPort | undefined) => void): () => void;
}

export interface ReplyPort {
  postMessage(message: unknown): void;
  close(): void;
}
