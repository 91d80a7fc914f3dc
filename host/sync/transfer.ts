/*
 * Moves one file over HTTP, up or down, and turns each ending into a reply instead of a rejection.
 * A request with a source is opened and sent by PUT; one without is a GET, whose body goes through
 * receiveInto when there is a target. One silence watch spans opening, sending and receiving, and
 * each moved piece reports to it. The catch block sorts errors by kind and by how far the transfer
 * had come.
 */
import type { IncomingMessage } from "node:http";
import type { TransferReply, TransferRequest } from "#lib/desktop/sync.ts";
import { NoPlaceError } from "../assets/asset-folder.ts";
import { isMissingError } from "../assets/files.ts";
import { messageOf } from "../channels.ts";
import { fetchFollowing, isWebAddress } from "../redirects.ts";
import { EndlessListError, receiveInto } from "./incoming.ts";
import { type FileRooms, FileTrouble, fileTrouble, openSource } from "./outgoing.ts";
import { sendStreaming } from "./send.ts";
import { watchSilence } from "./silence.ts";

/** Enough of a refusal to show. */
const DETAIL_BYTES = 20_000;

/**
 * Both pairs keep the same order, first the name for silence and then the one for any other break,
 * because the catch block takes them apart by position.
 */
const REQUEST_FAILURES = ["silent", "connection"] as const;
const DOWNLOAD_FAILURES = ["silent-download", "cut"] as const;

const isSuccess = (status: number) => status >= 200 && status < 300;

/**
 * Reports each piece before handing it on, so the silence watch hears of progress while
 * receiveInto consumes the body.
 */
async function* moving(message: IncomingMessage, moved: () => void): AsyncGenerator<Uint8Array> {
  for await (const piece of message) {
    moved();
    yield piece as Uint8Array;
  }
}

/**
 * Gives back whatever text came before a break, and stops reading at the limit. The last piece may
 * overshoot it, hence the cut at the end: 15,000 and 10,000 bytes give 20,000.
 */
async function detailOf(message: IncomingMessage): Promise<string> {
  const parts: Uint8Array[] = [];
  let bytes = 0;
  try {
    for await (const piece of message) {
      parts.push(piece as Uint8Array);
      bytes += piece.length;
      if (bytes >= DETAIL_BYTES) break;
    }
  } catch {
    // The status alone says enough.
  }
  return Buffer.concat(parts).subarray(0, DETAIL_BYTES).toString();
}

/** Another file stands there, or the project's folder is gone, with its disk perhaps. */
const hasNoPlace = ({ cause }: FileTrouble) => cause instanceof NoPlaceError || isMissingError(cause);

/** Sends a file or fetches one. The time limit runs only while no byte moves. */
export async function transfer(
  request: TransferRequest,
  rooms: FileRooms,
  stopped: AbortSignal,
  silenceMs: number,
): Promise<TransferReply> {
  const silence = watchSilence(silenceMs);
  let answered = false;
  try {
    const url = URL.parse(request.url);
    if (!isWebAddress(url)) throw new Error("invalid_transfer_url");
    const file = request.source && (await openSource(request.source, rooms, silence.moved));
    // Without a source, file is undefined and passes this check; only an opened file of zero bytes
    // stops here.
    if (file?.bytes === 0) throw new FileTrouble("The file is empty");
    const { status, headers, message } = await fetchFollowing(sendStreaming(file), url, {
      method: file ? "PUT" : "GET",
      headers: new Headers(request.headers),
      signal: AbortSignal.any([stopped, silence.signal]),
    });
    // From here on a broken download counts as cut off, no longer as a failed request.
    answered = true;
    silence.moved();
    const etag = headers.get("etag") ?? "";
    if (!isSuccess(status)) return { state: "refused", status, detail: await detailOf(message) };
    if (request.target) {
      const received = await receiveInto(request.target, moving(message, silence.moved), request.expected, rooms);
      return received ? { state: "done", etag, ...received } : { state: "damaged" };
    }
    // For an upload the text is thrown away: the answer is read first, and only then is the file
    // asked what was sent.
    await detailOf(message);
    const sent = file?.sent();
    if (!file || !sent) throw new Error("The server answered before it had the whole file");
    await file.settle(sent).catch(fileTrouble);
    return { state: "done", etag, file: sent };
  } catch (error) {
    // What it was made from says the same.
    const message = error instanceof FileTrouble ? error.message : messageOf(error);
    // Only a download can be unplaced. A source that is missing on upload falls through to the
    // reason "file".
    if (request.target && error instanceof FileTrouble && hasNoPlace(error)) return { state: "unplaced" };
    if (error instanceof FileTrouble) return { state: "failed", reason: "file", message };
    if (error instanceof EndlessListError) return { state: "failed", reason: "endless", message };
    // A download that breaks after status 200 gives "cut"; an upload that breaks after its answer
    // still gives "connection".
    const [silent, broken] = answered && request.target ? DOWNLOAD_FAILURES : REQUEST_FAILURES;
    // A stop by the caller doesn't abort silence.signal, so it comes out under the second name.
    return { state: "failed", reason: silence.signal.aborted ? silent : broken, message };
  } finally {
    silence.clear();
  }
}
