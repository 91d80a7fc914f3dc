/*
 * Puts the image functions to work in a browser page and checks the sizes, types and single pixels
 * of what they return. The tests draw their own pictures, so the colour expected at a place is
 * known, and `pixelsOf` decodes each result to read it. Failures, the end of a resting worker and
 * turned photographs have tests of their own.
 */
import { beforeAll, expect, test, vi } from "vitest";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import {
  coverImage,
  cropImage,
  drawMask,
  measureImage,
  shrinkImage,
  splitImage,
  uprightImage,
  upscaleImage,
} from "./image-work.ts";

// A test below compares an English message.
beforeAll(() => setUiLanguage("en-US"));

/** Red on the left, blue on the right, and a transparent corner at the upper left. */
async function picture(width: number, height: number): Promise<Blob> {
  const surface = new OffscreenCanvas(width, height);
  const context = surface.getContext("2d");
  if (!context) throw new Error("no surface");
  context.fillStyle = "red";
  context.fillRect(0, 0, width / 2, height);
  context.fillStyle = "blue";
  context.fillRect(width / 2, 0, width / 2, height);
  // For 100 by 50 the clear corner is 10 by 5, and blue begins at x 50.
  context.clearRect(0, 0, width / 10, height / 10);
  return surface.convertToBlob();
}

async function pixelsOf(blob: Blob) {
  const bitmap = await createImageBitmap(blob);
  const context = new OffscreenCanvas(bitmap.width, bitmap.height).getContext("2d");
  context?.drawImage(bitmap, 0, 0);
  // Red, green, blue and alpha of one pixel, from 0 to 255.
  const at = (x: number, y: number) => [...(context?.getImageData(x, y, 1, 1).data ?? [])];
  return {
    width: bitmap.width,
    height: bitmap.height,
    at,
    all: context?.getImageData(0, 0, bitmap.width, bitmap.height).data,
  };
}
const RED = [255, 0, 0, 255];
const BLUE = [0, 0, 255, 255];

test("a picture is cropped, cut and enlarged, and stays transparent where it was", async () => {
  const photo = await picture(100, 50);
  // The crop starts at x 40 and is 20 wide, so the border at 50 lies at 10 in it: pixel 9 is red,
  // pixel 10 blue.
  const crop = await cropImage(photo, { x: 0.4, y: 0, width: 0.2, height: 1 });
  const cropped = await pixelsOf(crop.blob);
  expect(cropped).toMatchObject({ width: 20, height: 50 });
  expect([crop.width, crop.blob.type, cropped.at(9, 5), cropped.at(10, 5)]).toEqual([20, "image/png", RED, BLUE]);

  const tiles = await splitImage(photo, { horizontalLines: [0.5], verticalLines: [0.5] });
  expect(tiles.map(({ row, column, width }) => [row, column, width])).toEqual([
    [0, 0, 50],
    [0, 1, 50],
    [1, 0, 50],
    [1, 1, 50],
  ]);
  // The last tile begins at 50, 25 of the photo, in the blue. Were it absent, the clear corner of
  // the whole photo would fail the check.
  expect((await pixelsOf(tiles[3]?.blob ?? photo)).at(0, 0)).toEqual(BLUE);

  // From 100 to 450 is 4.5 times, so the clear corner grows to 45 by 22.5: 2, 2 lies inside it,
  // and 100, 100 in the red.
  const large = await pixelsOf((await upscaleImage(photo, { targetLongEdge: 450, algorithm: "high" })).blob);
  expect([large.width, large.height, large.at(2, 2), large.at(100, 100)]).toEqual([450, 225, [0, 0, 0, 0], RED]);
});

test("a drawing made of lines is worked on like a photograph, and stays sharp when it grows", async () => {
  // It has a viewBox but no width or height, so the test relies only on the ratio of two to one.
  const drawing = new Blob(
    [`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 20"><rect width="20" height="20" fill="red"/></svg>`],
    { type: "image/svg+xml" },
  );
  const { width, height } = await measureImage(drawing);
  expect(width).toBe(height * 2);
  const crop = await pixelsOf((await cropImage(drawing, { x: 0, y: 0, width: 1, height: 0.5 })).blob);
  expect([crop.width, crop.at(5, 5)]).toEqual([width, RED]);

  const large = await pixelsOf((await upscaleImage(drawing, { targetLongEdge: 4096, algorithm: "high" })).blob);
  // The edge lies at 2048. Enlarging a small bitmap smoothly would leave mixed colours close to
  // it.
  expect([large.width, large.at(2046, 9), large.at(2049, 9)]).toEqual([4096, RED, [0, 0, 0, 0]]);
  // Services that change pictures know no drawings.
  const sent = await uprightImage(drawing);
  expect([sent.type, await measureImage(sent)]).toEqual(["image/png", { width, height }]);
  // And refuse what isn't what its name says.
  expect((await uprightImage(new Blob([sent], { type: "image/jpeg" }))).type).toBe("image/png");
});

test("a mask is a PNG of the picture's size with two kinds of pixels", async () => {
  const size = { width: 120, height: 80 };
  const dot = { mode: "paint", size: 21, points: [{ x: 60, y: 40 }] } as const;
  const mask = await pixelsOf((await drawMask(size, [dot])) ?? new Blob());
  expect(mask).toMatchObject(size);
  // Painted places are transparent, untouched ones opaque white.
  expect([mask.at(60, 40)[3], mask.at(0, 0)]).toEqual([0, [255, 255, 255, 255]]);
  // Every fourth byte is an alpha value; only 0 and 255 may occur, so the brush has no soft edge.
  expect(new Set(mask.all?.filter((_, i) => i % 4 === 3))).toEqual(new Set([0, 255]));
  // Erasing the same dot leaves nothing painted, and the answer is null instead of a blank mask.
  expect(await drawMask(size, [dot, { ...dot, mode: "erase" }])).toBeNull();
});

test("what can't be read fails in words, and the next picture is read again", async () => {
  const broken = new Blob(["no picture"], { type: "image/png" });
  await expect(cropImage(broken, { x: 0, y: 0, width: 1, height: 1 })).rejects.toThrow("Failed to read image");
  await expect(measureImage(broken)).rejects.toThrow("Failed to read image");
  const small = await shrinkImage(await picture(300, 100), { width: 30, height: 10 });
  expect([small.type, await measureImage(small)]).toEqual(["image/webp", { width: 30, height: 10 }]);
});

test("a worker that rests gives back the files that it was given, and the next picture gets another one", async () => {
  // The spy counts the calls and still lets the real method run.
  const terminate = vi.spyOn(Worker.prototype, "terminate");
  const url = URL.createObjectURL(await picture(300, 100));
  for (const times of [1, 2]) {
    const small = await shrinkImage(url, { width: 30, height: 10 });
    expect((await pixelsOf(small)).at(28, 5)[2]).toBeGreaterThan(200);
    // Waits until the worker has been ended. A count of 2 after the second round shows that this
    // picture had a worker of its own.
    await expect.poll(() => terminate.mock.calls.length).toBe(times);
  }
  URL.revokeObjectURL(url);
  terminate.mockRestore();
});

test("small copies of a photograph that was taken upright stand upright, and a wrong name costs it nothing", async () => {
  const surface = new OffscreenCanvas(1600, 800);
  const context = surface.getContext("2d");
  if (!context) throw new Error("no surface");
  for (const [colour, x] of [
    ["red", 0],
    ["blue", 800],
  ] as const) {
    context.fillStyle = colour;
    context.fillRect(x, 0, 800, 800);
  }
  const photo = await surface.convertToBlob({ type: "image/jpeg", quality: 1 });
  // The note of a camera that was turned: what lies on the left belongs to the top.
  const note = "ffe10022457869660000" + "4d4d002a00000008" + "0001" + "0112000300000001" + "00060000" + "00000000";
  // Two digits make one byte: `ff` becomes 255.
  const turn = Uint8Array.from(note.match(/../g) ?? [], (byte) => Number.parseInt(byte, 16));
  // The blob says PNG but holds a JPEG; the same type and size as the photo's show that it wasn't
  // encoded anew.
  const named = await uprightImage(new Blob([photo], { type: "image/png" }));
  expect([named.type, named.size]).toEqual([photo.type, photo.size]);
  // The note goes right behind the two bytes that open a JPEG.
  const turned = new Blob([photo.slice(0, 2), turn, photo.slice(2)], { type: "image/jpeg" });
  // Turned, the photo is 800 by 1600, so a cover with edge 100 comes to 100 by 200, the size that
  // is asked of the other copy.
  const copies = [await coverImage(turned, 100), await shrinkImage(turned, { width: 100, height: 200 })];
  for (const copy of await Promise.all(copies.map(pixelsOf))) {
    expect([copy.width, copy.height]).toEqual([100, 200]);
    // Takes red near the top and blue near the bottom; a missing value counts as 0 and fails.
    const [[red = 0] = [], [, , blue = 0] = []] = [copy.at(50, 20), copy.at(50, 180)];
    expect(Math.min(red, blue)).toBeGreaterThan(200);
  }
  // The edge of 30 applies to the shorter side: 900 by 90 becomes 300 by 30.
  const panorama = await pixelsOf(await coverImage(await picture(900, 90), 30));
  expect([panorama.width, panorama.height]).toEqual([300, 30]);
});
