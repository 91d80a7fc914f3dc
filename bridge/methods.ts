import type { Ask, ChannelTable, Push, Tell } from "#lib/desktop/channel.ts";
import type { BridgeTransport } from "./transport/types.ts";

type Check = (value: unknown) => void;
/** What must hold for the values of some channels before the page gets them. */
export type Checks<Table> = { [Name in keyof Table]?: Check };

/** The methods of one table, each of them one message to the host. */
export function createMethods(
  transport: BridgeTransport,
  table: ChannelTable,
  checks: Checks<ChannelTable> = {},
): Record<string, unknown> {
  const methods: Record<string, unknown> = {};
  for (const [name, channel] of Object.entries(table)) {
    if (channel.kind === "ask") methods[name] = asking(transport, channel, checks[name]);
    else if (channel.kind === "tell") methods[name] = telling(transport, channel);
    else if (channel.kind === "push") methods[name] = hearing(transport, channel, checks[name]);
  }
  return methods;
}

/**
 * Exactly as many arguments as the channel has: some handlers tell calls apart by their number, and a method that the
 * page hands to a button as it is must not send the click along.
 */
const exactly = (count: number, args: unknown[]) => Array.from({ length: count }, (_, index) => args[index]);

const asking =
  (transport: BridgeTransport, { channel, argumentCount }: Ask, check?: Check) =>
  async (...args: unknown[]): Promise<unknown> => {
    const reply = await transport.invoke(channel, ...exactly(argumentCount, args));
    check?.(reply);
    return reply;
  };

const telling =
  (transport: BridgeTransport, { channel, argumentCount }: Tell) =>
  (...args: unknown[]): void =>
    transport.send(channel, ...exactly(argumentCount, args));

/** A value that fails its check is left out; the ones after it still come. */
const hearing =
  (transport: BridgeTransport, { channel }: Push, check?: Check) =>
  (listener: (value: unknown) => void): (() => void) =>
    transport.on(channel, (value) => {
      try {
        check?.(value);
      } catch (refusal) {
        return console.error(`[bridge] ${channel}`, refusal);
      }
      listener(value);
    });
