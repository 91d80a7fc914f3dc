import type { AnswerOf, ArgsOf, Ask, Push, Tell } from "#lib/desktop/channel.ts";
import type { KnownChannel } from "#lib/desktop/sections.ts";
import type { ChannelRegistry, ShellPage } from "./shell/types.ts";

export const UNTRUSTED_SENDER = "untrusted_ipc_sender";

/** How a room speaks with pages that it refuses or disappoints. */
export interface DoorManners {
  /** What an untrusted sender is told. */
  refusal?: string;
  /** For channels that answer with a failure in place of failing. */
  answerFailure?(message: string, args: unknown[]): unknown;
}

/** The one way into the host: each message passes the test of its sender, then of its payload, then the call is made. */
export interface Door {
  handle<Channel extends Extract<KnownChannel, Ask>>(
    channel: Channel,
    check: (args: unknown[]) => ArgsOf<Channel>,
    call: (args: ArgsOf<Channel>, sender: ShellPage) => AnswerOf<Channel> | Promise<AnswerOf<Channel>>,
  ): () => void;
  /** One-way messages: whatever doesn't pass is ignored. */
  listen<Channel extends Extract<KnownChannel, Tell>>(
    channel: Channel,
    check: (args: unknown[]) => ArgsOf<Channel>,
    call: (args: ArgsOf<Channel>, sender: ShellPage) => void,
  ): () => void;
  /** The same door with other manners. */
  with(manners: DoorManners): Door;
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

export function createDoor(
  channels: ChannelRegistry,
  isTrusted: (sender: ShellPage) => boolean,
  { refusal = UNTRUSTED_SENDER, answerFailure }: DoorManners = {},
): Door {
  return {
    handle({ channel }, check, call) {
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
    listen({ channel }, check, call) {
      channels.on(channel, ({ sender }, ...args) => {
        if (isTrusted(sender)) call(check(args), sender);
      });
      return () => channels.removeListener(channel);
    },
    with: (manners) => createDoor(channels, isTrusted, manners),
  };
}

/** Tells every page of `recipients` a value, for shared state that has changed. */
export const pushTo =
  <Value>(recipients: () => Iterable<ShellPage>, { channel }: Push<Value>) =>
  (value: Value): void => {
    for (const page of recipients()) if (!page.isDestroyed()) page.push(channel, value);
  };
