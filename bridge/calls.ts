import type {
  PushChannel,
  PushChannels,
  RequestArguments,
  RequestChannel,
  RequestResult,
} from "#lib/desktop/channels.ts";
import type { BridgeTransport } from "./transport/types.ts";

type Check = (value: unknown) => void;

/** The few ways in which a method of the bridge uses its channel. */
export function createCalls(transport: BridgeTransport) {
  /**
   * Sends exactly `count` arguments: some handlers tell calls apart by their number, and a method that the page hands
   * to a button as it is must not send the click along.
   */
  const call =
    <C extends RequestChannel>(channel: C, count: number, check?: Check) =>
    async (...args: RequestArguments<C>): Promise<RequestResult<C>> => {
      const reply = await transport.invoke(channel, ...Array.from({ length: count }, (_, index) => args[index]));
      check?.(reply);
      return reply as RequestResult<C>;
    };

  return {
    call,
    /** For context that the page keeps telling: nobody waits for it, and the next one mends a lost one. */
    tell<C extends RequestChannel>(channel: C, count: number) {
      const send = call(channel, count);
      return (...args: RequestArguments<C>): void => {
        send(...args).catch(() => {});
      };
    },
    /** A value that fails its check is left out; the ones after it still come. */
    subscribe:
      <C extends PushChannel>(channel: C, check?: Check) =>
      (listener: (value: PushChannels[C]) => void): (() => void) =>
        transport.on(channel, (value) => {
          try {
            check?.(value);
          } catch (refusal) {
            return console.error(`[bridge] ${channel}`, refusal);
          }
          listener(value as PushChannels[C]);
        }),
  };
}
export type Calls = ReturnType<typeof createCalls>;
