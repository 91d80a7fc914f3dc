/*
 * Checks when resolveAudioBlob asks again for a finished sound and when it gives up, and which
 * ending a sound's file gets. The helper fetchSound plays a list of answers through a stubbed
 * fetch and gives back the outcome together with the number of requests. Fake timers let the waits
 * between requests pass at once.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { resolveAudioBlob, soundFileName } from "./media-answer.ts";

beforeEach(() => void vi.useFakeTimers());
// Stubs and fake time are global, so they would leak into the next test if they stayed.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * The body is five bytes long, which is why a success shows up as 5 below.
 */
const sound = () => new Response("sound", { headers: { "content-type": "audio/wav" } });
const lost = () => Promise.reject(new TypeError("Failed to fetch"));

/** How often the address of a finished sound is asked, and what comes of it. */
async function fetchSound(
  answers: (() => Response | Promise<Response>)[],
  hasHost = false,
  answer = "https://service.test/a.wav",
) {
  // Each request takes the next answer off the list; once it is used up, the good sound comes. Two
  // failures therefore mean three requests.
  const ask = vi.fn(async () => (answers.shift() ?? sound)());
  // The host's own fetch fails each time, so a sound can come only from the stubbed one.
  const host = { fetch: lost, abortFetch: async () => {} };
  vi.stubGlobal("window", { lumavane: hasHost ? { agent: host } : undefined });
  vi.stubGlobal("fetch", ask);
  // Both outcomes are handled before the clock moves; otherwise a rejection during the advance
  // would be reported as unhandled.
  const result = resolveAudioBlob(answer, "wav").then(
    (blob) => blob.size,
    (error: Error) => error.message,
  );
  // The fake minutes must outlast the whole series of waits, or the result below would stay
  // pending.
  await vi.advanceTimersByTimeAsync(5 * 60_000);
  return [await result, ask.mock.calls.length];
}

test("a paid result is asked for again while it is missing, its service busy or the network away, but not when it is gone", async () => {
  const status = (code: number) => () => new Response("", { status: code });
  expect(await fetchSound([status(503), status(429)])).toEqual([5, 3]);
  expect(await fetchSound([status(404), status(404), status(503), status(404)])).toEqual([5, 5]);
  // The 99 answers outlast its patience: it stops after 13 requests and reports the last status.
  expect(await fetchSound(Array(99).fill(status(404)))).toEqual(["Failed to download remote audio (404)", 13]);
  // Status 410 says that the file is gone for good, so one request is enough.
  expect(await fetchSound([status(410)])).toEqual(["Failed to download remote audio (410)", 1]);
  // A lost connection is retried only when the window has a host; without one, as in the next
  // case, the first failure is final.
  expect(await fetchSound([lost, lost], true)).toEqual([5, 3]);
  expect(await fetchSound([lost])).toEqual(["Failed to fetch", 1]);
  const words = () => new Response("in a moment", { headers: { "content-type": "text/plain" } });
  // An empty body, plain words and a 403 each count as not ready yet, so the fourth request brings
  // the sound.
  expect(await fetchSound([status(200), words, status(403)])).toEqual([5, 4]);
  expect(await fetchSound(Array(99).fill(words))).toEqual([expect.any(String), 13]);
  // What came with the answer itself never changes.
  expect(await fetchSound([status(200)], false, "data:audio/wav,")).toEqual([expect.any(String), 1]);
  // A web page in place of the sound is treated as passing, too: two pages, then the sound.
  const signIn = () => new Response("<p>Sign in</p>", { headers: { "content-type": "text/html" } });
  expect(await fetchSound([signIn, signIn])).toEqual([5, 3]);
  // Words in place of a sound stay words.
  expect(await fetchSound([], true, "No credit left!")).toEqual([expect.any(String), 0]);
});

test("a sound's file has the ending that makes it one when it is dropped somewhere", () => {
  // Gives the part after the first dot, so the name before it must hold none.
  const endingOf = (type: string, format: string) => soundFileName(new Blob([], { type }), format).split(".")[1];
  expect(endingOf("audio/mpeg", "mp3")).toBe("mp3");
  // Raw samples were asked for, and came into a file that can be played.
  expect(endingOf("audio/wav", "pcm")).toBe("wav");
  expect(endingOf("audio/opus", "opus")).toBe("opus");
});
