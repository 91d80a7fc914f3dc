import { afterAll, beforeAll, expect, test } from "vitest";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { DEFAULT_AI_CONFIG } from "../config/defaults.ts";
import { readFileAsDataUrl } from "../shared/files.ts";
import { compressReferenceFiles, compressReferenceImages, hasMaskParam } from "./compress-references.ts";
import { createLimiter } from "./limiter.ts";
import { createReferenceImageSession, withReferenceImageSession } from "./session.ts";

beforeAll(() => setUiLanguage("en-US"));
afterAll(() => setUiLanguage("zh-CN"));

const picture = async (width: number, height: number, type: string): Promise<string> => {
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext("2d")?.fillRect(0, 0, 5, 5);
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
