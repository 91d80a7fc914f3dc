import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { readMediaHeader } from "./read-header.ts";

const bytesOf = (name: string) => readFileSync(new URL(`samples/${name}`, import.meta.url));
/** Width, height and milliseconds. */
async function read(...parts: BlobPart[]) {
  const { width, height, seconds } = await readMediaHeader(new Blob(parts));
  return [width, height, seconds && Math.round(seconds * 1000)];
}

test.for([
  // A telephone was held upright.
  ["upright.mp4", [36, 64, 600]],
  // Its pixels are wider than high.
  ["wide.webm", [85, 36, 600]],
  ["bare.mp3", [undefined, undefined, 552]],
  // With words about it, and what its encoder added at both ends.
  ["named.mp3", [undefined, undefined, 500]],
  ["speech.aac", [undefined, undefined, 555]],
  ["speech.opus", [undefined, undefined, 500]],
  ["sound.ogg", [undefined, undefined, 500]],
  ["sound.flac", [undefined, undefined, 500]],
  // Both were sent while they were made: one tells its length nowhere, the other a false one.
  ["growing.mp4", [64, 36, 0]],
  ["growing.wav", [undefined, undefined, 500]],
] as const)("%s tells what the browser measures", async ([name, measured]) => {
  expect(await read(bytesOf(name))).toEqual(measured);
});

test("a cut, empty or foreign file tells nothing, or what is left of it", async () => {
  const film = bytesOf("upright.mp4");
  const nothing = [undefined, undefined, undefined];
  for (const length of [0, 3, 11, 40, 600]) expect(await read(film.subarray(0, length))).toEqual(nothing);
  expect(await read("<!doctype html><title>Sign in</title>")).toEqual(nothing);
  const sound = bytesOf("bare.mp3");
  expect(await read(sound.subarray(0, 1104))).toEqual([undefined, undefined, 288]);
  expect(await read(sound.subarray(0, 300), new Uint8Array(5000))).toEqual(nothing);
});
