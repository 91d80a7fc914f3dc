import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { readMediaHeader } from "./read-header.ts";

const bytesOf = (name: string) => readFileSync(new URL(`samples/${name}`, import.meta.url));
/** Width, height and milliseconds. */
async function read(...parts: BlobPart[]) {
  const { width, height, seconds } = await readMediaHeader(new Blob(parts), new AbortController().signal);
  return [width, height, seconds && Math.round(seconds * 1000)];
}

/** As a browser records it: nothing stands where the length was, nor where the list of places is. */
function recorded(): Buffer<ArrayBuffer> {
  const film = Buffer.from(bytesOf("wide.webm"));
  film.set([0xec, 0x89], film.indexOf("4489", 0, "hex"));
  film.set([0xec, 0x8d, 0x81], film.indexOf("4dbb8c53ab841c53bb6b", 0, "hex"));
  return film;
}

test.for([
  // A telephone was held upright.
  ["upright.mp4", [36, 64, 600]],
  // Its pixels are wider than high.
  ["wide.webm", [85, 36, 600]],
  ["bare.mp3", [undefined, undefined, 552]],
  // With words about it. What an encoder added at the end counts, as in speech.opus and sound.ogg.
  ["named.mp3", [undefined, undefined, 506]],
  ["speech.aac", [undefined, undefined, 555]],
  ["speech.opus", [undefined, undefined, 514]],
  ["sound.ogg", [undefined, undefined, 504]],
  ["sound.flac", [undefined, undefined, 500]],
  // Both were sent while they were made: one tells its length nowhere, the other a false one.
  ["growing.mp4", [64, 36, 600]],
  ["growing.wav", [undefined, undefined, 500]],
] as const)("%s tells its size and length", async ([name, measured]) => {
  expect(await read(bytesOf(name))).toEqual(measured);
});

test("a film that a browser has recorded tells no length, and has one", async () => {
  expect(await read(recorded())).toEqual([85, 36, 600]);
});

test("who has waited long enough for the end of a long recording knows its size", async () => {
  const film = recorded();
  const long = new Blob([film]);
  // The rest takes its time.
  const begun = (start: number) =>
    new ReadableStream({ start: (out) => out.enqueue(new Uint8Array(film.subarray(start, 500))) });
  long.slice = (start = 0, end) => Object.assign(new Blob([film]).slice(start, end), { stream: () => begun(start) });
  expect(await readMediaHeader(long, AbortSignal.timeout(100))).toEqual({ width: 85, height: 36 });
});

test("a cut, empty or foreign file tells nothing, or what is left of it", async () => {
  const film = bytesOf("upright.mp4");
  const nothing = [undefined, undefined, undefined];
  for (const length of [0, 3, 11, 40, 600]) expect(await read(film.subarray(0, length))).toEqual(nothing);
  expect(await read("<!doctype html><title>Sign in</title>")).toEqual(nothing);
  const sound = bytesOf("bare.mp3");
  expect(await read(sound.subarray(0, 1104))).toEqual([undefined, undefined, 264]);
  expect(await read(sound.subarray(0, 300), new Uint8Array(5000))).toEqual([undefined, undefined, 96]);
  // An old film, between whose pictures there are pieces of sound.
  expect(await read(Buffer.from("000001ba", "hex"), new Uint8Array(2000), sound)).toEqual(nothing);
});
