import type { AssetReply } from "#lib/assets/records.ts";
import type { PushChannel, PushChannels } from "#lib/desktop/channels.ts";
import { createDoor, type Door } from "../channels.ts";
import type { ChannelRegistry, ShellPage } from "../shell/types.ts";

export interface DoorInput {
  channels: ChannelRegistry;
  isTrustedSender(sender: ShellPage): boolean;
}
export interface AssetChannelOptions<Store> extends DoorInput {
  store: Store;
  /** The pages of all open windows. */
  recipients(): Iterable<ShellPage>;
}

/** Requests for files never fail: the page gets a text to show. */
export const assetDoor = ({ channels, isTrustedSender }: DoorInput): Door =>
  createDoor(channels, {
    isTrusted: isTrustedSender,
    refusal: "不受信任的渲染进程",
    answerFailure: (error) => ({ ok: false, error }),
  });

export const reply = async <T>(value: Promise<T>): Promise<AssetReply<T>> => ({ ok: true, value: await value });

export const pushTo =
  <C extends PushChannel>(recipients: () => Iterable<ShellPage>, channel: C) =>
  (value: PushChannels[C]): void => {
    for (const page of recipients()) if (!page.isDestroyed()) page.push(channel, value);
  };
