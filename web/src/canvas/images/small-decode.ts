import type { Size } from "../../types/canvas.ts";

interface PhotoDecoder {
  decode(): Promise<{ image: VideoFrame }>;
  close(): void;
}
type Decoders = Record<
  "ImageDecoder",
  | undefined
  | (new (options: {
      data: ArrayBuffer;
      type: string;
      desiredWidth: number;
      desiredHeight: number;
    }) => PhotoDecoder)
>;

/**
 * A photograph decoded at a fraction of its size, which takes a fraction of the time: at least as large as wanted, and
 * upright when it is drawn. Nothing for other pictures, and where the browser can't.
 */
export async function decodeSmall(source: Blob, { width, height }: Size): Promise<VideoFrame | undefined> {
  const { ImageDecoder } = globalThis as unknown as Decoders;
  if (!ImageDecoder || source.type !== "image/jpeg") return undefined;
  // The size is rounded down to the next one that the format offers, each less than twice the one before.
  const wanted = { desiredWidth: 2 * width, desiredHeight: 2 * height };
  const decoder = new ImageDecoder({ data: await source.arrayBuffer(), type: source.type, ...wanted });
  try {
    const { image } = await decoder.decode();
    if (Math.min(image.displayWidth / width, image.displayHeight / height) >= 1) return image;
    image.close();
    return undefined;
  } catch {
    return undefined;
  } finally {
    decoder.close();
  }
}
