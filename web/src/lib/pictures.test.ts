/*
 * Builds tiny JPEG and PNG files byte by byte and checks which orientation orientationOf finds in
 * them. The builders nest: notes makes the camera's block, exif puts its mark before it, and jpeg
 * or png wraps that in as many pieces as a case needs. Checksums are zeros, since the reader steps
 * over them by length.
 */
import { expect, test } from "vitest";
import { orientationOf } from "./pictures.ts";

/** A camera's notes, with one thing that they tell. */
const notes = (orientation: number, isLittle = false) =>
  Buffer.from(
    isLittle
      ? `49492a0008000000 0100 1201 0300 01000000 0${orientation}00 0000 00000000`.replaceAll(" ", "")
      : `4d4d002a00000008 0001 0112 0003 00000001 000${orientation} 0000 00000000`.replaceAll(" ", ""),
    "hex",
  );
/**
 * The length counts its own two bytes and has 0 as its high byte, so a body can have at most 253
 * bytes.
 */
const jpeg = (...segments: Buffer[]) =>
  Buffer.concat([
    Buffer.from("ffd8", "hex"),
    ...segments.flatMap((body) => [Buffer.from([0xff, 0xe1, 0, body.length + 2]), body]),
    Buffer.from("ffda", "hex"),
  ]);
const exif = (...given: Parameters<typeof notes>) => Buffer.concat([Buffer.from("Exif\0\0"), notes(...given)]);
const png = (...chunks: [string, Buffer][]) =>
  Buffer.concat([
    Buffer.from("89504e470d0a1a0a", "hex"),
    ...chunks.flatMap(([name, body]) => [
      Buffer.from([0, 0, 0, body.length]),
      Buffer.from(name),
      body,
      Buffer.alloc(4),
    ]),
  ]);
const HEADER: [string, Buffer] = ["IHDR", Buffer.alloc(13)];
const PIXELS: [string, Buffer] = ["IDAT", Buffer.alloc(9)];

// Cut at 30 bytes, the notes that begin at 12 keep 18 bytes; the orientation would stand right
// behind them, so reading it throws and 1 comes back.
test.each([
  ["a photo", jpeg(exif(6)), 6],
  ["a photo of another maker, behind other notes", jpeg(Buffer.from("http://ns.adobe.com/xap"), exif(8, true)), 8],
  ["a photo whose camera didn't know", jpeg(exif(0)), 1],
  ["a photo without notes", jpeg(), 1],
  ["a photo that breaks off", jpeg(exif(6)).subarray(0, 30), 1],
  ["a PNG", png(HEADER, ["eXIf", notes(3)], PIXELS), 3],
  ["a PNG with notes behind its pixels, which browsers don't read", png(HEADER, PIXELS, ["eXIf", notes(3)]), 1],
  ["an empty file", Buffer.alloc(0), 1],
])("%s is shown as it asks", (_, file, orientation) => {
  expect(orientationOf(file)).toBe(orientation);
});
