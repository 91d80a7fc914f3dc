import { extForMimeType } from "../../lib/assets/names.ts";
import { randomId } from "../../lib/ids.ts";
import { DownloadStatusError, downloadRemoteMedia, IMAGE_TIMEOUT } from "../../project/media/remote-download.ts";
import { notify } from "../../ui/controls/notify.tsx";
import { translate } from "../../ui/i18n/runtime.ts";
import { audioMimeType } from "../config/audio-options.ts";
import { pause, systemClock } from "./clock.ts";
import { extractProviderMessage, RequestError, visibleText } from "./errors.ts";
import { parseJson, record } from "./json.ts";

/** A medium never comes as JSON: what does is the service's way to say that something went wrong. */
export async function assertNoJsonBody(blob: Blob, fallback: string): Promise<void> {
  if (!blob.type.includes("json")) return;
  const body = parseJson(await blob.text());
  if (body !== undefined) throw new RequestError(extractProviderMessage(body) || fallback);
}

/** As long as a storage service takes until a new file is found everywhere. */
const LOOK_AGAIN_MS = [1_000, 3_000, 6_000];

/** No medium is a web page: it comes from whoever stands in between, such as a hotel where one has to sign in first. */
class PortalError extends Error {
  override name = "PortalError";
  readonly code = "ERR_NETWORK";
}

export async function assertNoPortal(result: Blob): Promise<void> {
  if (!result.type.startsWith("text/html")) return;
  throw new PortalError(translate("apiErrors.htmlError", { preview: visibleText(await result.text()) }));
}

async function download(address: string, signal?: AbortSignal): Promise<Blob> {
  const result = await downloadRemoteMedia(address, signal);
  await assertNoPortal(result);
  return result;
}

/** Nothing, or words in place of a medium. Some servers call every file a text, but no text has zeros in it. */
export const isNoFileYet = async (result: Blob) =>
  result.size === 0 || (result.type.startsWith("text/") && !(await result.slice(0, 1000).text()).includes("\0"));

/** The bytes at the address of a result that has only just been made. */
export async function downloadFresh(address: string, signal?: AbortSignal): Promise<Blob> {
  for (const delay of LOOK_AGAIN_MS) {
    try {
      const result = await download(address, signal);
      if (!(await isNoFileYet(result))) return result;
    } catch (error) {
      if (!(error instanceof DownloadStatusError && error.status === 404)) throw error;
    }
    await new Promise((resolve) => setTimeout(resolve, delay));
  }
  return download(address, signal);
}

/**
 * Whether it is in vain to ask that address again. Without the host a page can't tell a closed one from a lost
 * connection, and a result that came with the answer itself is there or never comes.
 */
export function isLasting(error: unknown, address: string): boolean {
  if (!/^https?:/i.test(address)) return true;
  if (error instanceof DownloadStatusError) return error.status < 500 && error.status !== 429;
  return !(error instanceof PortalError) && !window.lumavane?.agent && navigator.onLine !== false;
}

const ASK_AGAIN_MS = [1_000, 3_000, 6_000, 15_000];

/**
 * Waits before each further question for a result, a little longer each time; false when all patience is over. What a
 * machine sleeps meanwhile doesn't count. A stop ends the waiting, but never a result that is on its way.
 */
export function createPatience(stop = new AbortController().signal): () => Promise<boolean> {
  const delays = ASK_AGAIN_MS.values();
  let left = IMAGE_TIMEOUT;
  let askedAt = performance.now();
  return async () => {
    const delay = delays.next().value ?? 30_000;
    left -= performance.now() - askedAt + delay;
    if (left < 0) return false;
    await pause(systemClock, delay, stop);
    stop.throwIfAborted();
    askedAt = performance.now();
    return true;
  };
}

/** The bytes of a finished result. It is paid for: a busy service and a lost network are waited out. */
export async function downloadResult(address: string, stop?: AbortSignal): Promise<Blob> {
  const waitToAskAgain = createPatience(stop);
  for (;;) {
    try {
      return await downloadFresh(address);
    } catch (error) {
      if (isLasting(error, address) || !(await waitToAskAgain())) throw error;
    }
  }
}

/** What is shown from where its service keeps it may be gone tomorrow. */
export const tellOfLink = (): void =>
  notify("warning", translate("canvas.generation.linked"), { key: "result-linked", duration: 15 });

/** What a sound's file is called. Named after its type alone, an MP3 would be a film to every system: ".mpeg". */
export const soundFileName = ({ type }: Blob, format: string): string =>
  `asset-${randomId(8)}.${extForMimeType(type, format)}`;

/** The answer of a speech service as sound, typed by the format that was asked for when it names no better one. */
export async function readAudioAnswer(blob: Blob, format: string): Promise<Blob> {
  const failed = translate("apiErrors.audioGenerationFailed");
  await assertNoJsonBody(blob, failed);
  if (blob.type.startsWith("text/html") || blob.size === 0) throw new RequestError(failed);
  return blob.type.startsWith("audio/") ? blob : new Blob([blob], { type: audioMimeType(format) });
}

function sourceOf(answer: unknown): string {
  if (typeof answer === "string") return answer;
  const { b64_json, data, url } = record(answer);
  return [b64_json, data, url].find((value): value is string => typeof value === "string" && value !== "") ?? "";
}

/** Turns whatever holds a sound into the sound: a blob, an address, a data URL, bare base64 or a record of these. */
export async function resolveAudioBlob(answer: unknown, format: string, stop?: AbortSignal): Promise<Blob> {
  if (answer instanceof Blob) return readAudioAnswer(answer, format);
  const source = sourceOf(answer);
  if (!source) throw new RequestError(translate("apiErrors.scriptNoAudio"));
  const address = /^(?:data:|https?:)/i.test(source) ? source : `data:${audioMimeType(format)};base64,${source}`;
  const blob = await downloadResult(address, stop).catch((error: unknown) => {
    if (!(error instanceof DownloadStatusError)) throw error;
    const { status } = error;
    throw new RequestError(`Failed to download remote audio (${status})`, { status });
  });
  return readAudioAnswer(blob, format);
}
