import type {
  OneWayChannel,
  OneWayChannels,
  RequestArguments,
  RequestChannel,
  RequestResult,
} from "#lib/desktop/channels.ts";
import type { ChannelRegistry, ShellPage } from "./shell/types.ts";

export const UNTRUSTED_SENDER = "untrusted_ipc_sender";

export interface DoorOptions {
  isTrusted(sender: ShellPage): boolean;
  /** What an untrusted sender is told. */
  refusal?: string;
  /** For channels that answer with a failure in place of failing. */
  answerFailure?(message: string, args: unknown[]): unknown;
}

/** The one way into the host: each message passes the test of its sender, then of its payload, then the call is made. */
export interface Door {
  handle<C extends RequestChannel>(
    channel: C,
    check: (args: unknown[]) => RequestArguments<C>,
    call: (args: RequestArguments<C>, sender: ShellPage) => RequestResult<C> | Promise<RequestResult<C>>,
  ): () => void;
  /** One-way messages: whatever doesn't pass is ignored. */
  listen<C extends OneWayChannel>(
    channel: C,
    check: (args: unknown[]) => Parameters<OneWayChannels[C]>,
    call: (args: Parameters<OneWayChannels[C]>, sender: ShellPage) => void,
  ): () => void;
}

/** For channels whose page sends nothing. */
export const noArguments = (): [] => [];

/** The text of a failure, with its reason: "fetch failed" alone helps nobody. */
export function messageOf(failure: unknown): string {
  if (!(failure instanceof Error)) return String(failure);
  const { cause } = failure;
  if (!(cause instanceof Error)) return failure.message;
  return `${failure.message}: ${cause.message || (cause as NodeJS.ErrnoException).code || cause.name}`;
}

export function createDoor(channels: ChannelRegistry, options: DoorOptions): Door {
  const { isTrusted, refusal = UNTRUSTED_SENDER, answerFailure } = options;
  return {
    handle(channel, check, call) {
      channels.handle(channel, async ({ sender }, ...args) => {
        try {
          if (!isTrusted(sender)) throw new Error(refusal);
          return await call(check(args), sender);
        } catch (failure) {
          if (!answerFailure) throw failure;
          return answerFailure(messageOf(failure), args);
        }
      });
      return () => channels.removeHandler(channel);
    },
    listen(channel, check, call) {
      channels.on(channel, ({ sender }, ...args) => {
        if (isTrusted(sender)) call(check(args), sender);
      });
      return () => channels.removeListener(channel);
    },
  };
}
