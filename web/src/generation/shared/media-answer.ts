import { extForMimeType } from "../../lib/assets/names.ts";
import { randomId } from "../../lib/ids.ts";
import { DownloadStatusError, downloadRemoteMedia, IMAGE_TIMEOUT } from "../../project/media/remote-download.ts";
import { dismissNotice, notify } from "../../ui/controls/notify.tsx";
import { translate } from "../../ui/i18n/runtime.ts";
import { audioMimeType } from "../config/audio-options.ts";
import { pause, systemClock } from "./clock.ts";
import { extractProviderMessage, RequestError, visibleText } from "./errors.ts";
import { parseJson, record } from "./json.ts";

/** A medium never comes as JSON: what does is the service's way to say that something went wrong. */
async function assertNoJsonBody(blob: Blob, fallback: string): Promise<void> {
  if (!blob.type.includes("json")) return;
  const body = parseJson(await blob.text());
  if (body !== undefined) throw new RequestError(extractProviderMessage(body) || fallback);
}

/** No medium is a web page: it comes from whoever stands in between, such as a hotel where one has to sign in first. */
class PortalError extends Error {
  override name = "PortalError";
  readonly code = "ERR_NETWORK";
}

async function assertNoPortal(result: Blob): Promise<void> {
  if (!result.type.startsWith("text/html")) return;
  throw new PortalError(translate("apiErrors.htmlError", { preview: visibleText(await result.text()) }));
}

/** Nothing, or words in place of a medium. Some servers call every file a text, but no text has zeros in it. */
const isNoFile = async (result: Blob): Promise<boolean> =>
  result.size === 0 || (result.type.startsWith("text/") && !(await result.slice(0, 1000).text()).includes("\0"));

/** Refuses what stands in place of a medium. Who finds nothing is as far as with an address that nobody knows. */
export async function assertMedium(result: Blob, refusal: string): Promise<void> {
  await assertNoJsonBody(result, refusal);
  if (await isNoFile(result)) throw new RequestError(refusal, { status: 404 });
}

/** Storage services forbid whoever may not list their files to look for one that isn't there. */
const isMissing = (error: unknown): boolean => [403, 404].includes(Number(record(error).status));

/** Most files are found everywhere after some seconds; after four minutes they never will be. */
const LOOK_AGAIN_MS = [1_000, 3_000, 6_000, 10_000, 15_000, ...Array<number>(7).fill(30_000)];
/** Whoever comes back later looks for what has been there for long. */
const LATE_LOOKS = 3;

/**
 * Asks for a finished result until its file is there. In its place services have nothing, words or an address that
 * nobody knows yet; whatever else goes wrong, and a file that never comes, is for the caller.
 */
export async function whenThere(
  ask: () => Promise<Blob>,
  stop = new AbortController().signal,
  { isLate = false } = {},
): Promise<Blob> {
  const look = async () => {
    const result = await ask();
    await assertNoPortal(result);
    return result;
  };
  for (const delay of LOOK_AGAIN_MS.slice(0, isLate ? LATE_LOOKS : undefined)) {
    try {
      const result = await look();
      if (!(await isNoFile(result))) return result;
    } catch (error) {
      if (!isMissing(error)) throw error;
    }
    await pause(systemClock, delay, stop);
    stop.throwIfAborted();
  }
  return look();
}

interface DownloadOptions {
  /** Ends the waiting, where the signal would end a result that is on its way. */
  stop?: AbortSignal;
  isLate?: boolean;
}

/** The bytes at the address of a result that has only just been made. */
export function downloadFresh(
  address: string,
  signal?: AbortSignal,
  { stop = signal, isLate }: DownloadOptions = {},
): Promise<Blob> {
  const ask = () => downloadRemoteMedia(address, signal);
  // What came with the answer itself never changes.
  return /^https?:/i.test(address) ? whenThere(ask, stop, { isLate }) : ask();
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
      return await downloadFresh(address, undefined, { stop });
    } catch (error) {
      if (isLasting(error, address) || !(await waitToAskAgain())) throw error;
    }
  }
}

/** What is shown from where its service keeps it may be gone tomorrow. */
export const tellOfLink = (): void =>
  notify("warning", translate("canvas.generation.linked"), { key: "result-linked", duration: 15 });

const UNSAVED = "result-unsaved";
const withoutRoom = new Set<unknown>();

/** A finished result finds no room on the disk. The notice stays as long as there is one, or until the user closes it. */
export function tellOfNoRoom(result: unknown): void {
  if (withoutRoom.has(result)) return;
  withoutRoom.add(result);
  notify("error", translate("canvas.generation.unsaved"), { key: UNSAVED, duration: 0 });
}
export function forgetNoRoom(result: unknown): void {
  if (withoutRoom.delete(result) && withoutRoom.size === 0) dismissNotice(UNSAVED);
}

/** What a sound's file is called. Named after its type alone, an MP3 would be a film to every system: ".mpeg". */
export const soundFileName = ({ type }: Blob, format: string): string =>
  `asset-${randomId(8)}.${extForMimeType(type, format)}`;

/** Storage services often tell no more than that it is a file. */
export const typedAs = (kind: "image" | "video" | "audio", blob: Blob, mimeType: string): Blob =>
  blob.type.startsWith(`${kind}/`) ? blob : new Blob([blob], { type: mimeType });

/** The answer of a speech service as sound, typed by the format that was asked for when it names no better one. */
export async function readAudioAnswer(blob: Blob, format: string): Promise<Blob> {
  const failed = translate("apiErrors.audioGenerationFailed");
  await assertMedium(blob, failed);
  return typedAs("audio", blob, audioMimeType(format));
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
