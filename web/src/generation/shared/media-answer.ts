import { DownloadStatusError, downloadRemoteMedia } from "../../project/media/remote-download.ts";
import type { RemoteTaskRunContext } from "../../types/remote-task.ts";
import { notify } from "../../ui/controls/notify.tsx";
import { translate } from "../../ui/i18n/runtime.ts";
import { audioMimeType } from "../config/audio-options.ts";
import { extractProviderMessage, RequestError } from "./errors.ts";
import { parseJson, record } from "./json.ts";

/** A medium never comes as JSON: what does is the service's way to say that something went wrong. */
export async function assertNoJsonBody(blob: Blob, fallback: string): Promise<void> {
  if (!blob.type.includes("json")) return;
  const body = parseJson(await blob.text());
  if (body !== undefined) throw new RequestError(extractProviderMessage(body) || fallback);
}

/** As long as it takes to change to another network. */
const ASK_AGAIN_MS = [1_000, 3_000, 6_000, 15_000, 30_000];
/** As long as a storage service takes until a new file is found everywhere. */
const LOOK_AGAIN_MS = [1_000, 3_000, 6_000];

async function insist<T>(
  ask: () => Promise<T>,
  delays: readonly number[],
  isPassing: (error: unknown) => boolean,
): Promise<T> {
  for (const delay of delays) {
    try {
      return await ask();
    } catch (error) {
      if (!isPassing(error)) throw error;
    }
    await new Promise((resolve) => setTimeout(resolve, delay));
  }
  return ask();
}

const isMissing = (error: unknown): boolean => error instanceof DownloadStatusError && error.status === 404;

/** The bytes at the address of a result that has only just been made. */
export const downloadFresh = (address: string, signal?: AbortSignal): Promise<Blob> =>
  insist(() => downloadRemoteMedia(address, signal), LOOK_AGAIN_MS, isMissing);

/** Whether it is in vain to ask again. Without the host a page can't tell a closed address from a lost connection. */
export const isLasting = (error: unknown): boolean =>
  error instanceof DownloadStatusError ? error.status < 500 && error.status !== 429 : !window.lumavane?.agent;

/** No medium is a web page: it comes from whoever stands between, such as a hotel's sign-in. */
const assertNoPortal = (blob: Blob): Blob => {
  if (blob.type.startsWith("text/html")) throw new Error("A page came in place of a medium");
  return blob;
};

/** The bytes of a finished result. It is paid for: a busy service and a short break of the network are waited out. */
export const downloadResult = (address: string, signal?: AbortSignal): Promise<Blob> =>
  insist(
    () => downloadFresh(address, signal).then(assertNoPortal),
    ASK_AGAIN_MS,
    (error) => !signal?.aborted && !isLasting(error),
  );

/** What is shown from where its service keeps it may be gone tomorrow. */
export const tellOfLink = (): void =>
  notify("warning", translate("canvas.generation.linked"), { key: "result-linked", duration: 15 });

/** The answer of a speech service as sound, typed by the format that was asked for when it names no better one. */
export async function readAudioAnswer(blob: Blob, format: string): Promise<Blob> {
  const failed = translate("apiErrors.audioGenerationFailed");
  await assertNoJsonBody(blob, failed);
  if (blob.type.startsWith("text/html") || blob.size === 0) throw new RequestError(failed);
  return blob.type.startsWith("audio/") ? blob : new Blob([blob], { type: audioMimeType(format) });
}

type TaskActivity = Pick<RemoteTaskRunContext, "signal" | "isActive">;

function assertActive({ signal, isActive }: TaskActivity): void {
  if (!signal.aborted && isActive()) return;
  throw signal.reason ?? new DOMException("Remote media task stopped", "AbortError");
}

function sourceOf(answer: unknown): string {
  if (typeof answer === "string") return answer;
  const { b64_json, data, url } = record(answer);
  return [b64_json, data, url].find((value): value is string => typeof value === "string" && value !== "") ?? "";
}

/** Turns whatever holds a sound into the sound: a blob, an address, a data URL, bare base64 or a record of these. */
export async function resolveAudioBlob(answer: unknown, format: string, activity?: TaskActivity): Promise<Blob> {
  if (answer instanceof Blob) return readAudioAnswer(answer, format);
  const source = sourceOf(answer);
  if (!source) throw new RequestError(translate("apiErrors.scriptNoAudio"));
  const address = /^(?:data:|https?:)/i.test(source) ? source : `data:${audioMimeType(format)};base64,${source}`;
  const blob = await downloadResult(address, activity?.signal).catch((error: unknown) => {
    if (activity) assertActive(activity);
    if (!(error instanceof DownloadStatusError)) throw error;
    const { status } = error;
    throw new RequestError(`Failed to download remote audio (${status})`, { status });
  });
  if (activity) assertActive(activity);
  return readAudioAnswer(blob, format);
}
