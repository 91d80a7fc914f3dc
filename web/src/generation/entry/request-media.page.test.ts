import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { getImageBlob, uploadImage } from "../../project/media/image-store.ts";
import type { ReferenceImage } from "../../types/media.ts";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { normalizeAiConfig } from "../config/normalize.ts";
import { readFileAsDataUrl } from "../shared/files.ts";
import { standInUser } from "../shared/stand-ins.ts";
import { requestAudioGeneration } from "./request-audio.ts";
import { requestEdit, requestGeneration } from "./request-images.ts";
import { requestVideoGeneration } from "./request-video.ts";
import { storeGeneratedAudio, storeGeneratedImage, storeGeneratedVideo } from "./store-results.ts";

// Several tests compare messages by their English words, so the language is fixed here and set
// back afterwards.
beforeAll(() => setUiLanguage("en-US"));
afterAll(() => setUiLanguage("zh-CN"));

const IMAGE = { name: "gpt-image-2", capability: "image" } as const;
const SPEECH = { name: "gpt-4o-mini-tts", capability: "audio" } as const;

/**
 * Only the left quarter is painted and the rest stays transparent. JPEG has no transparency, so a
 * conversion shows here which ground it puts beneath.
 */
async function picture(width: number, height: number): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext("2d");
  context?.fillRect(0, 0, width / 4, height);
  return canvas.convertToBlob();
}

const base64Of = async (blob: Blob | null) => (await readFileAsDataUrl(blob ?? new Blob())).split(",")[1];
const decode = (base64: string, type: string) => fetch(`data:${type};base64,${base64}`).then((reply) => reply.blob());

test("three pictures are one request with the default settings", async () => {
  const user = standInUser("image-1");
  // The setting is the text "3", while the request below carries the number 3.
  const made = await requestGeneration(user.config(IMAGE, { count: "3" }), "a cat");
  expect(made.map(({ dataUrl }) => dataUrl.slice(0, 22))).toEqual(Array(3).fill("data:image/png;base64,"));
  const requests = await user.requests();
  expect(requests).toHaveLength(1);
  expect(requests[0]).toMatchObject({ method: "POST", path: "/v1/images/generations" });
  // The whole body is compared, so a setting sent needlessly, such as a default quality, would
  // fail here.
  expect(requests[0]?.body).toEqual({
    model: "gpt-image-2",
    prompt: "a cat",
    n: 3,
    size: "1024x1024",
    response_format: "b64_json",
  });
});

test("a reference goes out smaller and on white, but as it is with a mask or without compression", async () => {
  const user = standInUser("image-2");
  const original = await picture(6000, 3000);
  // The reference below has an empty `dataUrl`, so its bytes can only come from the store, by this
  // key.
  const stored = await uploadImage(original);
  const reference: ReferenceImage = {
    id: "r",
    name: "my.cat.png",
    type: "image/png",
    dataUrl: "",
    storageKey: stored.storageKey,
  };
  const config = user.config(IMAGE);
  const mask = { ...reference, id: "m", name: "mask.png" };
  // The three edits become forms 0, 1 and 2 below: compressed, with a mask, and with compression
  // turned off. The blanks around the first prompt must be gone when it is sent.
  await requestEdit(config, " bluer ", [reference]);
  await requestEdit(config, "bluer", [reference], mask);
  await requestEdit({ ...config, compressReferenceImages: false }, "bluer", [reference]);

  const sent = (await user.requests()).map(({ path, body }) => {
    expect(path).toBe("/v1/images/edits");
    return body as { name: string; value?: string; filename?: string; type?: string; base64: string }[];
  });
  const part = (form: number, name: string) => sent[form]?.find((entry) => entry.name === name);
  // The `s` flag lets the dot run over line breaks between the labels and the prompt.
  expect(part(0, "prompt")?.value).toMatch(/^Reference image labels: Image 1\. .*\s+bluer$/s);

  const smaller = part(0, "image");
  expect(smaller?.type).toBe("image/jpeg");
  const bitmap = await createImageBitmap(await decode(smaller?.base64 ?? "", "image/jpeg"));
  // The longer side goes from 6000 to 3072, a factor of 0.512, and 3000 times 0.512 is 1536, so
  // the shape is kept.
  expect([bitmap.width, bitmap.height]).toEqual([3072, 1536]);
  const context = new OffscreenCanvas(3072, 1536).getContext("2d");
  context?.drawImage(bitmap, 0, 0);
  // The painted quarter ends at x = 768 in the smaller picture. The point at x = 3000 was
  // transparent and must now be opaque white.
  expect([...(context?.getImageData(3000, 700, 1, 1).data ?? [])]).toEqual([255, 255, 255, 255]);

  const unchanged = await base64Of(original);
  for (const entry of [part(1, "image"), part(1, "mask"), part(2, "image")]) {
    expect(entry?.type).toBe("image/png");
    // Comparing to a boolean keeps a failure from printing two whole pictures as base64.
    expect(entry?.base64 === unchanged).toBe(true);
  }
  expect(part(1, "mask")?.filename).toBe("mask.png");
  // Compression works on a copy: the stored original still has its first bytes after all three
  // edits.
  expect((await base64Of(await getImageBlob(stored.storageKey ?? ""))) === unchanged).toBe(true);
});

test("a word that a service refuses by its name is said in its way, at once from then on", async () => {
  const user = standInUser("image-5");
  const config = user.config({ ...IMAGE, name: "gpt-image-own" });
  const refuse = (message: string) => user.answerNext({ status: 400, body: { error: { message } } });
  const dataUrl = await readFileAsDataUrl(await picture(30, 20));
  const reference: ReferenceImage = { id: "r", name: "r.png", type: "image/png", dataUrl };

  // The refused request is repeated without the parameter, so the caller gets a picture and hears
  // nothing of the refusal.
  await refuse("Unknown parameter: 'response_format'.");
  expect(await requestGeneration(config, "a cat")).toHaveLength(1);
  // Two references sent under one name are refused, and the repeat has to use `image[]`. The edit
  // after this one must do so at once.
  await refuse("Duplicate parameter: 'image'. Use the array syntax instead e.g. 'image[]=<value>'.");
  expect(await requestEdit(config, "bluer", [reference, reference])).toHaveLength(1);
  await requestEdit(config, "bluer", [reference, reference]);
  // This refusal names no parameter that could be changed, so it isn't repeated and reaches the
  // caller.
  await refuse("Your prompt was refused");
  await expect(requestGeneration(config, "a cat")).rejects.toThrow("Your prompt was refused");

  // A form is recorded as a list of parts and a JSON body as an object. Both are brought down to
  // their names.
  const names = (await user.requests()).map(({ body }) =>
    Array.isArray(body) ? body.map(({ name }: { name: string }) => name) : Object.keys(body),
  );
  // Six requests: the refused generation and its repeat, the refused edit and its repeat, the
  // second edit, and the refused prompt. Only the first carries `response_format`, so what the
  // generation learned holds for edits too.
  expect(names.map((sent) => sent.includes("response_format"))).toEqual([true, ...Array(5).fill(false)]);
  expect(names.map((sent) => sent.filter((name) => name === "image[]").length)).toEqual([0, 0, 0, 2, 2, 0]);
});

test("a reference that is gone costs nothing", async () => {
  const user = standInUser("image-3");
  // Without a `dataUrl`, and with a key that the store doesn't know, there is nothing to read.
  const gone: ReferenceImage = { id: "r", name: "r.png", type: "image/png", dataUrl: "", storageKey: "image:gone" };
  // Both settings are tried because compression reads the references on a different path from
  // sending them as they are.
  for (const config of [user.config(IMAGE), user.config(IMAGE, { compressReferenceImages: false })]) {
    await expect(requestEdit(config, "bluer", [gone])).rejects.toThrow("Failed to read the reference image");
  }
  await expect(requestGeneration(user.config(IMAGE, { size: "4:1" }), "wide")).rejects.toThrow("cannot exceed 3:1");
  // Neither the two edits nor the picture of 4:1 reached the service, so each was refused
  // beforehand.
  expect(await user.requests()).toEqual([]);
});

test("speech is asked for with a known voice and speed, and an error never becomes a sound", async () => {
  const user = standInUser("audio-1");
  // Neither value can be sent as it is: the unknown voice becomes "alloy" and the speed of 9 comes
  // down to 4.
  const config = user.config(SPEECH, { audioVoice: "robot", audioSpeed: "9" });
  const sound = await requestAudioGeneration(config, "hello");
  expect(sound.type).toBe("audio/mpeg");
  expect(await user.requests()).toMatchObject([
    { path: "/v1/audio/speech", body: { input: "hello", voice: "alloy", speed: 4, response_format: "mp3" } },
  ]);
  // Raw samples have no header that a player could read. The 8 bytes of this body get a WAV header
  // of 44, which makes the 52 below.
  await user.answerNext({ headers: { "content-type": "audio/pcm" }, body: "samples!" });
  const raw = await requestAudioGeneration({ ...config, audioFormat: "pcm" }, "hello");
  expect([raw.type, raw.size, (await raw.text()).slice(0, 4)]).toEqual(["audio/wav", 52, "RIFF"]);
  // JSON in place of a sound must fail with the service's own message and not be wrapped as audio.
  await user.answerNext({ body: { code: 1, msg: "no credit" } });
  await expect(requestAudioGeneration(config, "hello")).rejects.toThrow("no credit");
  // A web page holds no message worth showing, so the fallback text of `requestAudioGeneration`
  // appears.
  await user.answerNext({ headers: { "content-type": "text/html" }, body: "<html></html>" });
  await expect(requestAudioGeneration(config, "hello")).rejects.toThrow("Audio generation failed");
  // The status has to survive the conversion into a request error, next to the message.
  await user.answerNext({ status: 429, body: { error: { message: "slow down" } } });
  await expect(requestAudioGeneration(config, "hello")).rejects.toMatchObject({ message: "slow down", status: 429 });
});

test("the other services' speech arrives as a sound file", async () => {
  const gemini = standInUser("audio-2", { apiFormat: "gemini" });
  const wave = await requestAudioGeneration(gemini.config({ ...SPEECH, name: "gemini-3-tts" }), "hello");
  const view = new DataView(await wave.arrayBuffer());
  // A WAV header holds the sample rate at byte 24 and the length of the data at byte 40, both
  // little-endian. The 32,000 bytes of data and the header of 44 make up the whole size.
  expect([wave.size, view.getUint32(24, true), view.getUint32(40, true)]).toEqual([32_044, 16_000, 32_000]);
  const speech = (await gemini.requests())[0]?.body.generationConfig.speechConfig;
  expect(speech.voiceConfig.prebuiltVoiceConfig.voiceName).toBe("Kore");

  const { url } = gemini;
  const minimax = standInUser("audio-3", { provider: "minimax-cn", baseUrl: `${url}/v1/` });
  // The voice "nova" isn't one of this service's own, so its default voice is sent. The speed ends
  // at 2, lower than the 4 in the test before, because this service has a limit of its own.
  const config = minimax.config({ ...SPEECH, name: "speech-2.8-hd" }, { audioSpeed: "5", audioVoice: "nova" });
  expect((await requestAudioGeneration(config, "hello")).size).toBeGreaterThan(1_000);
  const body = { voice_setting: { voice_id: "male-qn-qingse", speed: 2 }, output_format: "hex" };
  expect(await minimax.requests()).toMatchObject([{ path: "/v1/t2a_v2", body }]);
  // Here the failure is told inside the body, by a status code in `base_resp`, and must still
  // become an error.
  await minimax.answerNext({ body: { base_resp: { status_code: 1008, status_msg: "insufficient balance" } } });
  await expect(requestAudioGeneration(config, "hello")).rejects.toThrow("insufficient balance");
});

test("music is made by the same call, and a film needs a task of its own", async () => {
  const user = standInUser("audio-4", { provider: "minimax-global" });
  // The capability is "audio", just as for speech, so the model's route has to tell that this one
  // makes music.
  const music = { name: "music-2.6", capability: "audio" } as const;
  expect((await requestAudioGeneration(user.config(music), "a waltz")).type).toBe("audio/mpeg");
  expect(await user.requests()).toMatchObject([{ path: "/v1/music_generation", body: { lyrics_optimizer: true } }]);
  const film = requestVideoGeneration(user.config({ name: "MiniMax-H3", capability: "video" }), "a cat");
  await expect(film).rejects.toThrow("MiniMax-H3");
});

test("pictures that were made are kept when others of their batch fail", async () => {
  const user = standInUser("image-4", { apiFormat: "gemini" });
  // Only one of the two pictures meets this failure. The other is returned alone, and the call as
  // a whole succeeds.
  await user.answerNext({ status: 500, body: { error: { message: "busy" } } });
  const config = user.config({ ...IMAGE, name: "gemini-3-pro-image" }, { count: "2", size: "1000x1000" });
  expect(await requestGeneration(config, "a cat")).toHaveLength(1);
  // The size in pixels is put in Gemini's terms: 1000x1000 becomes the shape 1:1 and the size 1K.
  const { image } = (await user.requests())[0]?.body.generationConfig.responseFormat ?? {};
  expect(image).toEqual({ aspectRatio: "1:1", imageSize: "1K" });
});

test("a picture keeps its shape where Gemini's interface has the former name for it", async () => {
  const user = standInUser("image-6", { apiFormat: "gemini" });
  const message = "Invalid JSON payload received. Unknown name \"responseFormat\" at 'generation_config'";
  // The refusal names the newer field, so the request is repeated with the former `imageConfig`.
  await user.answerNext({ status: 400, body: { error: { message } } });
  const config = user.config({ ...IMAGE, name: "gemini-2.5-flash-image" }, { size: "16:9" });
  for (let made = 0; made < 2; made += 1) expect(await requestGeneration(config, "a cat")).toHaveLength(1);
  const sent = (await user.requests()).map(({ body }) => body.generationConfig.imageConfig);
  // Two pictures took three requests. The first has no `imageConfig`, its repeat has it, and the
  // second picture is asked for that way from the start.
  expect(sent).toEqual([undefined, { aspectRatio: "16:9" }, { aspectRatio: "16:9" }]);
});

test("a model's script from a settings file makes the picture itself", async () => {
  const user = standInUser("script-1");
  // Going through JSON and the normalizing does what a settings file would, so the script has to
  // survive both.
  const scripted = (script: string, capability: "image" | "video" = "image") =>
    normalizeAiConfig(JSON.parse(JSON.stringify(user.config({ name: "own", capability, script }))));
  // The script ends in a line comment, so code put after it on the same line would be swallowed.
  // `typeof taskId` shows that no such name reaches an image script: the picture's text becomes "a
  // catundefined".
  const [made] = await requestGeneration(
    scripted('const prompt2 = prompt; return [{ b64_json: btoa(prompt2 + typeof taskId) }] // "x"'),
    "a cat",
  );
  expect(made?.dataUrl).toBe(`data:image/png;base64,${btoa("a catundefined")}`);
  // Anchored at both ends, so the message must not be wrapped a second time on its way out.
  await expect(requestGeneration(scripted('throw new Error("x")'), "a cat")).rejects.toThrow(
    /^Model request script failed: x$/,
  );
  expect(await user.requests()).toEqual([]);

  const film = await requestVideoGeneration(
    scripted("return { video_url: 'http://127.0.0.1:9/f.mp4' }", "video"),
    "run",
  );
  // The script gave an address without a type, so video/mp4 is assumed and the address is kept as
  // it is.
  expect(await storeGeneratedVideo(film)).toMatchObject({ url: "http://127.0.0.1:9/f.mp4", mimeType: "video/mp4" });
  // A type that says nothing about the content must not be stored as the video's type.
  const blob = new Blob(["\0"], { type: "application/octet-stream" });
  expect(await storeGeneratedVideo({ blob })).toMatchObject({ mimeType: "video/mp4" });
});

test("a result that its project's folder doesn't take is kept by the page, as soon as there is room", async () => {
  // The bridge reports its failure as a value and doesn't throw, so the storing code has to look
  // at `ok`.
  const refuse = async () => ({ ok: false, error: "disk full" });
  const bridge = { agent: { ensureProjectWorkspace: refuse }, projectAssets: { write: refuse } };
  const before = window.lumavane;
  window.lumavane = bridge as unknown as typeof before;
  try {
    const target = { projectId: "p", canvasId: "c", source: { type: "generated" } } as const;
    // The page's own store fails too, but only on the first write. The picture must be written
    // again, since it is found there afterwards.
    vi.spyOn(IDBObjectStore.prototype, "put").mockImplementationOnce(() => {
      throw new DOMException("Failed to write blobs", "DataError");
    });
    const image = await storeGeneratedImage(await readFileAsDataUrl(await picture(30, 20)), target);
    // The reference names the page's store and the same key as the picture, not the project folder
    // that refused it.
    expect(image).toMatchObject({ width: 30, assetRef: { backend: "indexeddb", storageKey: image.storageKey } });
    expect((await getImageBlob(image.storageKey ?? ""))?.size).toBe(image.bytes);
    const sound = await storeGeneratedAudio(new Blob(["sound"]), "mp3", target);
    expect(sound.storageKey).toMatch(/^audio:/);
    // The type says PNG, but these three bytes are no picture, so storing has to reject them.
    await expect(storeGeneratedImage("data:image/png;base64,AAAA", target)).rejects.toThrow();
  } finally {
    // In `finally`, so a failed expectation doesn't leave the refusing bridge to the tests that
    // follow.
    window.lumavane = before;
  }
});

test("a picture whose address nobody here may read stays there, and one that is gone is a failure", async () => {
  const { url } = standInUser("");
  const closed = `${url}/closed/media/picture.png?of=a+cat`;
  // The bytes can't be read, so nothing is stored: the key is empty and the size in bytes is 0.
  // Width and height are still known.
  expect(await storeGeneratedImage(closed)).toEqual({
    ...{ url: closed, storageKey: "", bytes: 0, mimeType: "" },
    ...{ width: expect.any(Number), height: expect.any(Number) },
  });
  expect(await storeGeneratedImage(`${url}/media/picture.png`)).toMatchObject({ mimeType: "image/png" });
  // A picture that is gone must fail, unlike the closed one above, whose address is kept.
  const ask = vi.spyOn(window, "fetch").mockResolvedValueOnce(new Response("", { status: 410 }));
  await expect(storeGeneratedImage(`${url}/media/none.png`)).rejects.toThrow("Failed to read image");
  ask.mockRestore();
});

test("a picture whose network is away is waited for, until it comes or the user stops it", async () => {
  const address = `${standInUser("").url}/media/picture.png`;
  // Taken before the spy is set, because the replacement calls it once the network is back and
  // would otherwise call itself.
  const { fetch } = window;
  let isAway = true;
  const ask = vi
    .spyOn(window, "fetch")
    .mockImplementation((...input) => (isAway ? Promise.reject(new TypeError("Failed to fetch")) : fetch(...input)));
  // A picture that can't be reached can't be shown either.
  const show = vi.spyOn(HTMLImageElement.prototype, "src", "set").mockImplementation(function (this: HTMLImageElement) {
    // Nothing is loaded; the element hears of a failure as soon as its address is set.
    this.dispatchEvent(new Event("error"));
  });
  const stop = new AbortController();
  const stopped = storeGeneratedImage(address, undefined, stop.signal);
  const picture = storeGeneratedImage(address);
  // More showings than the two pictures need for a first try, so the waiting and trying again is
  // under way before one is stopped.
  await vi.waitFor(() => expect(show).toHaveBeenCalledTimes(4), { timeout: 5_000 });
  // Only the first call was given this signal, so the second has to go on waiting.
  stop.abort();
  await expect(stopped).rejects.toThrow("aborted");
  // Both ways to the picture are opened again before it is awaited: `fetch` passes through and
  // images load as usual.
  isAway = false;
  show.mockRestore();
  expect(await picture).toMatchObject({ mimeType: "image/png", storageKey: expect.stringMatching(/^image:/) });
  ask.mockRestore();
});
