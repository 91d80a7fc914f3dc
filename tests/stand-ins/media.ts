import { readFileSync } from "node:fs";
import { crc32, deflateSync } from "node:zlib";

function chunk(type: string, data: Buffer): Buffer {
  const content = Buffer.concat([Buffer.from(type), data]);
  const frame = Buffer.alloc(8);
  frame.writeUInt32BE(data.length, 0);
  frame.writeUInt32BE(crc32(content), 4);
  return Buffer.concat([frame.subarray(0, 4), content, frame.subarray(4)]);
}

/** A picture whose colours follow from its prompt, so that two can be told apart. */
export function makePicture(prompt: string, width = 1024, height = 1024): Buffer {
  const [red, green, blue] = Buffer.alloc(3, prompt || "picture").map((byte, index) => byte * (index + 7));
  const rows = Buffer.alloc(height * (1 + width * 3));
  for (let y = 0; y < height; y += 1) {
    const light = 0.35 + (0.65 * y) / height;
    const start = y * (1 + width * 3) + 1;
    rows.fill(Buffer.from([red, green, blue].map((part) => (part ?? 0) * light)), start, start + width * 3);
  }
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header.set([8, 2, 0, 0, 0], 8);
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
  const data = deflateSync(rows, { level: 1 });
  return Buffer.concat([signature, chunk("IHDR", header), chunk("IDAT", data), chunk("IEND", Buffer.alloc(0))]);
}

/** A second of a soft tone, as 16-bit samples. */
export function makeSamples(rate = 16_000, seconds = 1): Buffer {
  const samples = Int16Array.from({ length: rate * seconds }, (_, index) =>
    Math.round(8_000 * Math.sin((2 * Math.PI * 440 * index) / rate)),
  );
  return Buffer.from(samples.buffer);
}

const file = (name: string) => readFileSync(new URL(`media/${name}`, import.meta.url));
export const film = (): Buffer => file("film.mp4");
export const tone = (): Buffer => file("tone.mp3");
