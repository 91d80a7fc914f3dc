/** What the bridge script stands on: values arrive as structured copies on both sides. */
export interface BridgeTransport {
  /** Fails with an `Error` whose message is exactly the one of the host's handler. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /** One-way. */
  send(channel: string, ...args: unknown[]): void;
  /** Gives the function that removes exactly this listener. */
  on(channel: string, listener: (...args: unknown[]) => void): () => void;
  /** Requests that bring a port of their own for the answer. */
  onPortRequest(channel: string, listener: (message: unknown, port: BridgePort) => void): () => void;
  environment: BridgeEnvironment;
}

/** The page's end of a port request. */
export interface BridgePort {
  postMessage(message: unknown): void;
  close(): void;
}

/** What the host tells the bridge before the page starts. */
export interface BridgeEnvironment {
  /** The host's platform string, "darwin" on macOS. */
  platform: string;
  /** The same settings as in the page's `runtime-config.js`. */
  runtimeConfig: Record<string, string>;
  /** The host's copy of the page's settings, when there is one. */
  keptSettings?: string;
}
