import type { AssetReply } from "#lib/assets/records.ts";
import type { Door } from "../channels.ts";
import type { ShellPage } from "../shell/types.ts";

export interface AssetChannelOptions<Store> {
  door: Door;
  store: Store;
  /** The pages of all open windows. */
  recipients(): Iterable<ShellPage>;
}

/** Requests for files never fail: the page gets a text to show. */
export const assetDoor = (door: Door): Door =>
  door.with({ refusal: "不受信任的渲染进程", answerFailure: (error) => ({ ok: false, error }) });

export const reply = async <T>(value: Promise<T>): Promise<AssetReply<T>> => ({ ok: true, value: await value });
