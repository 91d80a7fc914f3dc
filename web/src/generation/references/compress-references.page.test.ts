/*
 * Tests in a real browser page what becomes of reference pictures before they are sent: which are
 * re-encoded, how they are turned and filled, and how failures and stops come out. The pictures
 * are drawn on a canvas or put together by hand, then read back after compression to compare type,
 * size and colour. Further tests cover the batch session, the limiter that bounds parallel work
 * and the recognition of mask parameters.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { downloadRemoteMedia } from "../../project/media/remote-download.ts";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { DEFAULT_AI_CONFIG } from "../config/defaults.ts";
import { readFileAsDataUrl } from "../shared/files.ts";
import {
  type CompressOptions,
  compressReferenceFiles,
  compressReferenceImages,
  hasMaskParam,
} from "./compress-references.ts";
import { createLimiter } from "./limiter.ts";
import { createReferenceImageSession, withReferenceImageSession } from "./session.ts";

// Some tests compare error texts in English, so the language is fixed for them and set back
// afterwards.
beforeAll(() => setUiLanguage("en-US"));
afterAll(() => setUiLanguage("zh-CN"));

const picture = async (width: number, height: number, type: string, colour = "black"): Promise<string> => {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext("2d");
  if (context) context.fillStyle = colour;
  // Paints only a corner of 5 by 5 pixels. In a PNG the rest stays transparent, which the test of
  // backgrounds relies on.
  context?.fillRect(0, 0, 5, 5);
  return readFileAsDataUrl(await canvas.convertToBlob({ type }));
};
const config = DEFAULT_AI_CONFIG;

test("a small JPEG stays as it is, and a compressed copy that comes back is known", async () => {
  const [jpeg, png] = await Promise.all([picture(400, 300, "image/jpeg"), picture(40, 30, "image/png")]);
  // The same PNG is given twice, so that the third result can be compared with the second.
  const [same, smaller = "", again] = await compressReferenceImages(config, [jpeg, png, png]);
  expect(same === jpeg).toBe(true);
  expect(smaller).toMatch(/^data:image\/jpeg;base64,/);
  expect(again).toBe(smaller);
  // A compressed copy fed back in must come out unchanged, or a picture would lose quality with
  // each round.
  expect(await compressReferenceImages(config, [smaller])).toEqual([smaller]);
});

/** A picture of 40 by 30 pixels whose camera was turned. */
async function lyingPhoto(): Promise<string> {
  const photo = await downloadRemoteMedia(await picture(40, 30, "image/jpeg"));
  const note = "ffe10022457869660000" + "4d4d002a00000008" + "0001" + "0112000300000001" + "00060000" + "00000000";
  // Every two hex digits become one byte.
  const turn = Uint8Array.from(note.match(/../g) ?? [], (byte) => Number.parseInt(byte, 16));
  // A JPEG begins with a marker of two bytes, so the inserted segment has to follow it and stand
  // before the rest.
  return readFileAsDataUrl(new Blob([photo.slice(0, 2), turn, photo.slice(2)], { type: "image/jpeg" }));
}
const words = '<foreignObject width="40" height="30"><p xmlns="http://www.w3.org/1999/xhtml">Hi</p></foreignObject>';
const lines = `<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30">${words}</svg>`;
/**
 * Written as percent-encoded text rather than base64, so this form of data address is covered too.
 */
const drawing = `data:image/svg+xml,${encodeURIComponent(lines)}`;

/** Type and size of what goes out, as it lies in its file. */
async function sentAs(images: string[], settings = config, options: CompressOptions = {}): Promise<string[]> {
  const sent = await compressReferenceImages(settings, images, options);
  return Promise.all(
    sent.map(async (url) => {
      const file = await downloadRemoteMedia(url);
      // Browsers turn a photo whatever they are asked, unless they find no notes.
      const plain = (await file.bytes()).map((byte, at, all) => (all[at - 1] === 0xff && byte === 0xe1 ? 0xe2 : byte));
      // The line above changes each e1 after ff to e2, so the decoder finds no Exif segment and
      // reports the width and height as stored. Without that, a turned photo and an upright one
      // would give the same size.
      const { width, height } = await createImageBitmap(new Blob([plain], { type: file.type }));
      return `${file.type} ${width}x${height}`;
    }),
  );
}

test("a service sees what the user sees: an upright photo, a wrong name, a drawing", async () => {
  const png = await picture(40, 30, "image/png");
  // The second picture is a PNG whose address claims to be a JPEG, so a result that trusts the
  // name would show.
  const images = [await lyingPhoto(), png.replace("image/png", "image/jpeg"), drawing];
  // The photo's sides are swapped because its turn is now in the pixels. The drawing grows from
  // 40x30 to 1024x768 in the same 4:3 shape.
  expect(await sentAs(images)).toEqual(["image/jpeg 30x40", "image/jpeg 40x30", "image/jpeg 1024x768"]);
  // A text model gets as it is what it can read; whoever compresses nothing sends his photos as they lie.
  expect(await sentAs(images, config, { onlyUnseen: true })).toEqual([
    "image/jpeg 30x40",
    "image/png 40x30",
    "image/jpeg 1024x768",
  ]);
  // Even with compression off, the wrong type is corrected and the drawing becomes a JPEG; only
  // the turn of the photo is left as it was.
  expect(await sentAs(images, { ...config, compressReferenceImages: false })).toEqual([
    "image/jpeg 40x30",
    "image/png 40x30",
    "image/jpeg 1024x768",
  ]);
});

test("what is transparent becomes white, but black behind a white logo", async () => {
  const logos = await Promise.all(["white", "red"].map((colour) => picture(40, 30, "image/png", colour)));
  const corners = (await compressReferenceImages(config, logos)).map(async (url) => {
    const context = new OffscreenCanvas(40, 30).getContext("2d");
    context?.drawImage(await createImageBitmap(await downloadRemoteMedia(url)), 0, 0);
    // The pixel at 39,29 lies far outside the painted corner, so its red value shows the fill: 0
    // for black behind the white logo, 255 for white behind the red one.
    return context?.getImageData(39, 29, 1, 1).data[0];
  });
  expect(await Promise.all(corners)).toEqual([0, 255]);
});

test("records follow their new content", async () => {
  const dataUrl = await picture(40, 30, "image/png");
  const record = { name: "my.cat.png", type: "image/png", dataUrl, storageKey: "image:x", url: "blob:x" };
  const [sent] = await compressReferenceFiles(config, [record]);
  // Only the last extension changes. storageKey and url must go, since they would still lead to
  // the old content.
  expect(sent).toMatchObject({ name: "my.cat.jpg", type: "image/jpeg", storageKey: undefined, url: undefined });
});

test("the session of a batch decides, and never reaches stored text", async () => {
  const dataUrl = await picture(41, 30, "image/png");
  const off = { ...config, compressReferenceImages: false };
  expect(await compressReferenceImages(off, [dataUrl])).toEqual([dataUrl]);
  // The session has to survive a spread, because settings are copied on their way, and its true
  // must outweigh the false in the settings.
  const carried = { ...withReferenceImageSession(off, createReferenceImageSession(true)), size: "auto" };
  expect((await compressReferenceImages(carried, [dataUrl]))[0]).toMatch(/^data:image\/jpeg/);
  // Turned into JSON, the settings show no trace of the session.
  expect(JSON.parse(JSON.stringify(carried))).toEqual({ ...off, size: "auto" });
});

test("what can't be read or encoded fails, a stopped wait with the reason of its stop", async () => {
  const broken = "data:image/png;base64,AAAA";
  await expect(compressReferenceImages(config, [broken])).rejects.toThrow("Could not compress the reference image");
  await expect(compressReferenceImages(config, ["image:gone"], { preserveOriginal: true })).rejects.toThrow(
    "Failed to read the reference image",
  );
  const stop = new AbortController();
  const reason = new Error("enough");
  // Not awaited yet, so that the stop arrives while the work is still under way.
  const waiting = compressReferenceImages(config, [await picture(900, 900, "image/png")], { signal: stop.signal });
  stop.abort(reason);
  // toBe demands the very same error object, not one wrapped around it.
  await expect(waiting).rejects.toBe(reason);
});

test("no more than the allowed number of encodings run at once, in the order of their coming", async () => {
  const limit = createLimiter(2);
  const started: number[] = [];
  const ends: (() => void)[] = [];
  const work = (id: number) =>
    limit(() => {
      started.push(id);
      // Task 0 ends by failing, the others by succeeding, so the test also shows that a failure
      // frees its place.
      return new Promise<void>((resolve, reject) => ends.push(id === 0 ? () => reject(new Error("0")) : resolve));
    }).catch(() => {});
  const all = [0, 1, 2, 3].map(work);
  // The first two start at once, within the call itself; the other two wait.
  expect(started).toEqual([0, 1]);
  ends.shift()?.();
  await all[0];
  // One place became free, so exactly one more task started, and it was the one that had waited
  // longest.
  expect(started).toEqual([0, 1, 2]);
  while (started.length < 4 || ends.length > 0) {
    ends.shift()?.();
    // Lets pending promise callbacks run; a waiting task starts, and adds its own end, only after
    // an earlier one has settled.
    await Promise.resolve();
  }
  await Promise.all(all);
  expect(started).toEqual([0, 1, 2, 3]);
});

test("only a filled mask counts as one", () => {
  // mask counts in either case as a word between underscores, so "masked" and "premask" don't, and
  // neither does an empty value.
  const masks = [{ mask: "x" }, { image_MASK_url: 1 }, { mask: "" }, { masked: "x" }, { premask: "x" }, {}];
  expect(masks.map(hasMaskParam)).toEqual([true, true, false, false, false, false]);
});
