import { parentPort, workerData } from "node:worker_threads";
import { PhotonImage, resize, SamplingFilter } from "@silvia-odwyer/photon-node";
import { orientationOf, scaledSize, typeSeenByModels, vanishesOnWhite } from "#lib/pictures.ts";
import type { PictureDetail, PictureView } from "./pictures.ts";
import { upright } from "./upright.ts";

/**
 * A thread of its own: makes one picture small enough for a model to look at. Packing and unpacking take long, and the
 * decoder is of no use any more once it has met a file that it can't bear.
 */
const MAX_EDGE = 2048;
const SMALL_EDGE = 1024;
const TARGET_BYTES = 512_000;

function view(original: Uint8Array, detail: PictureDetail): PictureView {
  const decoded = PhotonImage.new_from_byteslice(original);
  const orientation = orientationOf(original);
  const [width, height] = [decoded.get_width(), decoded.get_height()];
  const edge = Math.max(width, height);
  const mimeType = typeSeenByModels(original);

  const turned = orientation > 4;
  const size = turned ? { width: height, height: width } : { width, height };
  if (mimeType && detail === "original") return { bytes: original, mimeType, ...size, transformed: false };

  const picture =
    mimeType === "image/jpeg" ? decoded : new PhotonImage(onGround(decoded.get_raw_pixels()), width, height);
  const draw = (longest: number, quality: number): PictureView => {
    const scale = Math.min(1, longest / edge);
    const lying = scaledSize({ width, height }, scale);
    const scaled = scale < 1 ? resize(picture, lying.width, lying.height, SamplingFilter.Lanczos3) : picture;
    const drawn = upright(scaled.get_raw_pixels(), lying.width, lying.height, orientation);
    const bytes = new PhotonImage(drawn.pixels, drawn.width, drawn.height).get_bytes_jpeg(quality);
    return { bytes, mimeType: "image/jpeg", width: drawn.width, height: drawn.height, transformed: true };
  };

  let made = draw(MAX_EDGE, 80);
  if (made.bytes.length > TARGET_BYTES) made = draw(MAX_EDGE, 60);
  if (made.bytes.length > TARGET_BYTES) made = draw(SMALL_EDGE, 70);
  // Its name may say another format than the file has: services refuse a picture of which the wrong one is told. And a
  // photo that asks to be turned is seen as it lies in its file.
  return mimeType && orientation === 1 && made.bytes.length >= original.length
    ? { bytes: original, mimeType, ...size, transformed: false }
    : made;
}

/** JPEG knows no transparency: dark writing on nothing would become dark on black, and a white logo white on white. */
function onGround(pixels: Uint8Array): Uint8Array {
  const ground = vanishesOnWhite(pixels) ? 0 : 255;
  for (let at = 0; at < pixels.length; at += 4) {
    const alpha = pixels[at + 3] ?? 255;
    if (alpha === 255) continue;
    for (let colour = at; colour < at + 3; colour += 1) {
      pixels[colour] = ground + (((pixels[colour] ?? 0) - ground) * alpha) / 255;
    }
    pixels[at + 3] = 255;
  }
  return pixels;
}

const { bytes, detail } = workerData as { bytes: Uint8Array; detail: PictureDetail };
parentPort?.postMessage(view(bytes, detail));
