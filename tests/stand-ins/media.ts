import { readFileSync } from "node:fs";
import { crc32, deflateSync } from "node:zlib";
import { paintScene } from "./scene.ts";

/**
 * A PNG chunk is length, type, data and CRC. The length counts the data alone, while the CRC
 * covers type and data.
 */
function chunk(type: string, data: Buffer): Buffer {
  const content = Buffer.concat([Buffer.from(type), data]);
  const frame = Buffer.alloc(8);
  frame.writeUInt32BE(data.length, 0);
  frame.writeUInt32BE(crc32(content), 4);
  return Buffer.concat([frame.subarray(0, 4), content, frame.subarray(4)]);
}

/** The scene that a text stands for, as a PNG. */
export function makePicture(text: string, width = 1024, height = 1024): Buffer {
  const pixels = paintScene(text, width, height);
  // A row has a leading filter byte, left at 0 for no filter, so 1024 pixels take 1 + 3072 bytes.
  const rows = Buffer.alloc(height * (1 + width * 3));
  for (let y = 0; y < height; y += 1) pixels.copy(rows, y * (1 + width * 3) + 1, y * width * 3, (y + 1) * width * 3);
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  // Eight bits a channel, colour type 2 for RGB, then the standard compression and filter methods
  // and no interlacing.
  header.set([8, 2, 0, 0, 0], 8);
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
  const data = deflateSync(rows, { level: 1 });
  return Buffer.concat([signature, chunk("IHDR", header), chunk("IDAT", data), chunk("IEND", Buffer.alloc(0))]);
}

/** A second of a soft tone, as 16-bit samples. */
export function makeSamples(rate = 16_000, seconds = 1): Buffer {
  // The defaults give 16,000 samples, which are 32,000 bytes.
  const samples = Int16Array.from({ length: rate * seconds }, (_, index) =>
    Math.round(8_000 * Math.sin((2 * Math.PI * 440 * index) / rate)),
  );
  return Buffer.from(samples.buffer);
}

const file = (name: string) => readFileSync(new URL(`media/${name}`, import.meta.url));
/** One of a few films of such scenes, chosen by a text. */
export const film = (text = ""): Buffer => file(`film-${1 + (crc32(text) % 6)}.mp4`);
export const tone = (): Buffer => file("tone.mp3");
