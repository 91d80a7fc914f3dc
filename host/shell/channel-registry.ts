import type { ChannelEvent, ChannelRegistry, ShellPage } from "./types.ts";

type Handler = (event: ChannelEvent, ...args: unknown[]) => unknown;

/** The registry as the shell itself uses it: it also delivers what a page sent. */
export interface DeliveringRegistry extends ChannelRegistry {
  /** Rejects with the handler's own failure, and at once when the channel has no handler. */
  call(sender: ShellPage, channel: string, args: unknown[]): Promise<unknown>;
  deliver(sender: ShellPage, channel: string, args: unknown[]): void;
}

export function createChannelRegistry(): DeliveringRegistry {
  const handlers = new Map<string, Handler>();
  const listeners = new Map<string, Handler>();
  const add = (map: Map<string, Handler>, channel: string, handler: Handler) => {
    if (map.has(channel)) throw new Error(`The channel "${channel}" is taken`);
    map.set(channel, handler);
  };
  return {
    handle: (channel, handler) => add(handlers, channel, handler),
    removeHandler: (channel) => void handlers.delete(channel),
    on: (channel, listener) => add(listeners, channel, listener),
    removeListener: (channel) => void listeners.delete(channel),
    async call(sender, channel, args) {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`Nothing answers on the channel "${channel}"`);
      return handler({ sender }, ...args);
    },
    deliver: (sender, channel, args) => void listeners.get(channel)?.({ sender }, ...args),
  };
}
