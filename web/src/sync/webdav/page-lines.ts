/*
 * Implements WebdavLines with the browser's fetch and XMLHttpRequest. Each request has its own
 * silence watch, whose signal aborts it and afterwards tells a timeout from a broken connection.
 * Downloads are gathered in memory piece by piece and, where a file is expected, compared with it
 * before they count as done. Failures on the way are returned as replies, so that the client can
 * choose the error.
 */
import { type ExpectedFile, LONGEST_LIST } from "../../lib/desktop/sync.ts";
import {
  bytesIn,
  LINE_LIMIT_MS,
  type LineFailure,
  type LineRequest,
  type MoveReply,
  type WebdavLines,
} from "./lines.ts";

/** Ends a request once nothing has moved for so long. */
function watchSilence(limitMs: number) {
  const over = new AbortController();
  const start = () => setTimeout(() => over.abort(), limitMs);
  // Runs from the start, so a server that never answers is given up too.
  let timer = start();
  return {
    signal: over.signal,
    moved() {
      clearTimeout(timer);
      timer = start();
    },
    clear: () => clearTimeout(timer),
  };
}

const failed = (reason: LineFailure["reason"], error: unknown): LineFailure => ({
  state: "failed",
  reason,
  message: String(error),
});

async function sha256Of(blob: Blob): Promise<string> {
  const hash = await crypto.subtle.digest("SHA-256", await blob.arrayBuffer());
  return Array.from(new Uint8Array(hash), (byte) => byte.toString(16).padStart(2, "0")).join("");
}

async function isExpected(blob: Blob, { bytes, sha256 }: ExpectedFile): Promise<boolean> {
  // The cheap check comes first: a wrong length spares reading and hashing the blob.
  if (blob.size !== bytes) return false;
  // A page without HTTPS has no hashes: there the length must do.
  return !sha256 || !crypto.subtle || (await sha256Of(blob)) === sha256;
}

/** Only this kind of request tells how much has gone out. */
function put({ url, headers }: LineRequest, blob: Blob, limitMs: number): Promise<MoveReply> {
  const silence = watchSilence(limitMs);
  const request = new XMLHttpRequest();
  return new Promise<MoveReply>((resolve) => {
    request.open("PUT", url);
    for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value);
    // Each report of sent bytes restarts the limit; after the last one the server has limitMs left
    // to answer.
    request.upload.onprogress = silence.moved;
    request.onload = () => {
      const { status, responseText } = request;
      const isDone = status >= 200 && status < 300;
      resolve(
        isDone
          ? { state: "done", etag: "", file: { bytes: blob.size } }
          : { state: "refused", status, detail: responseText },
      );
    };
    request.onerror = () => resolve(failed("connection", "The server can't be reached"));
    // An aborted request calls neither onload nor onerror, so the promise has to be settled here.
    silence.signal.onabort = () => {
      resolve(failed("silent", "Nothing moved"));
      request.abort();
    };
    request.send(blob);
  }).finally(silence.clear);
}

/** By the browser itself, which the server must allow. */
export function pageLines(limitMs = LINE_LIMIT_MS): WebdavLines {
  return {
    async ask(method, { url, headers }) {
      // Nothing calls moved here, so head and body together must arrive within limitMs.
      const silence = watchSilence(limitMs);
      try {
        const response = await fetch(url, { method, headers, cache: "no-store", signal: silence.signal });
        const etag = response.headers.get("etag") ?? "";
        const length = bytesIn(response.headers.get("content-length"));
        return { state: "answered", status: response.status, detail: await response.text(), etag, ...length };
      } catch (error) {
        return failed(silence.signal.aborted ? "silent" : "connection", error);
      } finally {
        silence.clear();
      }
    },

    async send(request, source) {
      if (source.kind !== "page") throw new Error("The web site keeps no files on disk");
      return put(request, source.blob, limitMs);
    },

    async fetch({ url, headers }, _, expected) {
      const silence = watchSilence(limitMs);
      let answered = false;
      try {
        // An older manifest from the browser's memory would undo what came since.
        const response = await fetch(url, { headers, cache: "no-store", signal: silence.signal });
        // Once this is true, a failure means a file that broke off, which the client throws as
        // BrokenDownloadError. For a refusal it stays false, even if the refusal's own text breaks
        // off.
        answered = response.ok;
        if (!response.ok) return { state: "refused", status: response.status, detail: await response.text() };
        const parts: Uint8Array<ArrayBuffer>[] = [];
        let bytes = 0;
        const reader = response.body?.getReader();
        // The last read has no value and ends the loop; an answer without a body gives an empty
        // blob.
        for (let part = await reader?.read(); part?.value; part = await reader?.read()) {
          silence.moved();
          bytes += part.value.length;
          // Stops as soon as the file is too long: with 10 bytes expected, parts of 6 and 6 end it
          // at 12. One that is too short is found by isExpected.
          if (bytes > (expected?.bytes ?? LONGEST_LIST)) {
            await reader?.cancel();
            return expected ? { state: "damaged" } : failed("endless", "No list is as long");
          }
          parts.push(part.value);
        }
        const content = new Blob(parts);
        if (expected && !(await isExpected(content, expected))) return { state: "damaged" };
        const etag = response.headers.get("etag") ?? "";
        return { state: "done", etag, content, file: { bytes: content.size } };
      } catch (error) {
        if (silence.signal.aborted) return failed(answered ? "silent-download" : "silent", error);
        return failed(answered ? "cut" : "connection", error);
      } finally {
        silence.clear();
      }
    },
  };
}
