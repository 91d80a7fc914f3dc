import { afterAll, beforeAll, expect, test } from "vitest";
import { downloadRemoteMedia } from "../../project/media/remote-download.ts";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { DEFAULT_AI_CONFIG } from "../config/defaults.ts";
import { readFileAsDataUrl } from "../shared/files.ts";
import { compressReferenceFiles, compressReferenceImages, hasMaskParam } from "./compress-references.ts";
import { createLimiter } from "./limiter.ts";
import { createReferenceImageSession, withReferenceImageSession } from "./session.ts";

beforeAll(() => setUiLanguage("en-US"));
afterAll(() => setUiLanguage("zh-CN"));

const picture = async (width: number, height: number, type: string, colour = "black"): Promise<string> => {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext("2d");
  if (context) context.fillStyle = colour;
  context?.fillRect(0, 0, 5, 5);
  return readFileAsDataUrl(await canvas.convertToBlob({ type }));
};
const config = DEFAULT_AI_CONFIG;

test("a small JPEG stays as it is, and a compressed copy that comes back is known", async () => {
  const [jpeg, png] = await Promise.all([picture(400, 300, "image/jpeg"), picture(40, 30, "image/png")]);
  const [same, smaller = "", again] = await compressReferenceImages(config, [jpeg, png, png]);
  expect(same === jpeg).toBe(true);
  expect(smaller).toMatch(/^data:image\/jpeg;base64,/);
  expect(again).toBe(smaller);
  expect(await compressReferenceImages(config, [smaller])).toEqual([smaller]);
});

test("a model sees what the user sees: a photo that asks to be turned, a JPEG by name alone, a drawing", async () => {
  const lying = await downloadRemoteMedia(await picture(40, 30, "image/jpeg"));
  // The note of a camera that was turned.
  const note = "ffe10022457869660000" + "4d4d002a00000008" + "0001" + "0112000300000001" + "00060000" + "00000000";
  const turn = Uint8Array.from(note.match(/../g) ?? [], (byte) => Number.parseInt(byte, 16));
  const turned = new Blob([lying.slice(0, 2), turn, lying.slice(2)], { type: "image/jpeg" });
  const png = (await picture(40, 30, "image/png")).replace("image/png", "image/jpeg");
  const words = '<foreignObject width="40" height="30"><p xmlns="http://www.w3.org/1999/xhtml">Hi</p></foreignObject>';
  const lines = `<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30">${words}</svg>`;
  const drawing = `data:image/svg+xml,${encodeURIComponent(lines)}`;
  const sent = await compressReferenceImages(config, [await readFileAsDataUrl(turned), png, drawing]);
  const files = await Promise.all(sent.map((url) => downloadRemoteMedia(url)));
  const sizes = await Promise.all(files.map((file) => createImageBitmap(file, { imageOrientation: "none" })));
  expect(sizes.map(({ width, height }) => `${width}x${height}`)).toEqual(["30x40", "40x30", "1024x768"]);
  expect(sent.map((url) => url.slice(0, 27))).toEqual(Array(3).fill("data:image/jpeg;base64,/9j/"));
});

test("what is transparent becomes white, but black behind a white logo", async () => {
  const logos = await Promise.all(["white", "red"].map((colour) => picture(40, 30, "image/png", colour)));
  const corners = (await compressReferenceImages(config, logos)).map(async (url) => {
    const context = new OffscreenCanvas(40, 30).getContext("2d");
    context?.drawImage(await createImageBitmap(await downloadRemoteMedia(url)), 0, 0);
    return context?.getImageData(39, 29, 1, 1).data[0];
  });
  expect(await Promise.all(corners)).toEqual([0, 255]);
});

test("records follow their new content", async () => {
  const dataUrl = await picture(40, 30, "image/png");
  const record = { name: "my.cat.png", type: "image/png", dataUrl, storageKey: "image:x", url: "blob:x" };
  const [sent] = await compressReferenceFiles(config, [record]);
  expect(sent).toMatchObject({ name: "my.cat.jpg", type: "image/jpeg", storageKey: undefined, url: undefined });
});

test("the session of a batch decides, and never reaches stored text", async () => {
  const dataUrl = await picture(41, 30, "image/png");
  const off = { ...config, compressReferenceImages: false };
  expect(await compressReferenceImages(off, [dataUrl])).toEqual([dataUrl]);
  const carried = { ...withReferenceImageSession(off, createReferenceImageSession(true)), size: "auto" };
  expect((await compressReferenceImages(carried, [dataUrl]))[0]).toMatch(/^data:image\/jpeg/);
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
  const waiting = compressReferenceImages(config, [await picture(900, 900, "image/png")], { signal: stop.signal });
  stop.abort(reason);
  await expect(waiting).rejects.toBe(reason);
});

test("no more than the allowed number of encodings run at once, in the order of their coming", async () => {
  const limit = createLimiter(2);
  const started: number[] = [];
  const ends: (() => void)[] = [];
  const work = (id: number) =>
    limit(() => {
      started.push(id);
      return new Promise<void>((resolve, reject) => ends.push(id === 0 ? () => reject(new Error("0")) : resolve));
    }).catch(() => {});
  const all = [0, 1, 2, 3].map(work);
  expect(started).toEqual([0, 1]);
  ends.shift()?.();
  await all[0];
  expect(started).toEqual([0, 1, 2]);
  while (started.length < 4 || ends.length > 0) {
    ends.shift()?.();
    await Promise.resolve();
  }
  await Promise.all(all);
  expect(started).toEqual([0, 1, 2, 3]);
});

test("only a filled mask counts as one", () => {
  const masks = [{ mask: "x" }, { image_MASK_url: 1 }, { mask: "" }, { masked: "x" }, { premask: "x" }, {}];
  expect(masks.map(hasMaskParam)).toEqual([true, true, false, false, false, false]);
});
