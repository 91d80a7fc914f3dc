/*
 * Runs the adapters through a simulated user and compares the bodies they send with the expected
 * ones. The catalogue is module state that outlives a test, so each test publishes the list it
 * needs before it submits anything. Expected values come from the whole path: the request builders
 * choose a value, then the catalogue, if it knows the field, fits it to its options.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { setUiLanguage } from "../../../ui/i18n/runtime.ts";
import type { RemoteMediaAdapter } from "../contract.ts";
import { getMediaAdapter } from "../registry.ts";
import { FRAME, taskUser } from "../task-user.ts";
import { getHiapiCatalog, loadHiapiCatalog } from "./catalog.ts";

// The expected error texts below are English.
beforeAll(() => setUiLanguage("en-US"));
afterAll(() => {
  setUiLanguage("zh-CN");
  vi.unstubAllGlobals();
});

const catalogAt = (origin: string) => vi.stubGlobal("__RUNTIME_CONFIG__", { "SERVICE_hiapi-catalog": origin });

function publish(models: unknown[]) {
  // The closing "#" turns the path that the loader appends into a fragment, so the data URL still
  // holds plain JSON.
  catalogAt(`data:application/json,${encodeURIComponent(JSON.stringify({ models }))}#`);
  // Without force, the list left by the previous test would be returned.
  return loadHiapiCatalog({ force: true });
}

const input = (name: string, type = "string", options?: unknown[]) => ({ name, type, enum: options });
const inputsOf = async (user: ReturnType<typeof taskUser>) => (await user.sent()).map((body) => body.input);
const hiapi = (name: string, capability: "image" | "video" | "audio" = "video") =>
  taskUser(`hiapi-${name}`, name, { provider: "hiapi", capability });

test("without a catalogue, values and references follow the names of the models", async () => {
  // An empty list is a valid catalogue that knows no model, so the builders' own rules apply.
  await publish([]);
  const banana = hiapi("nano-banana@beta", "image");
  for (const size of ["9:16", "1000x500", "auto"]) await banana.submit({ params: { size } });
  // For 9:16 the long side is 1024 and the short one 1024 × 9 / 16 = 576. A size in pixels and
  // "auto" pass unchanged.
  expect(await banana.sent()).toMatchObject([
    { model: "nano-banana", route: "beta", input: { prompt: "a cat", size: "576x1024" } },
    { input: { size: "1000x500" } },
    { input: { size: "auto" } },
  ]);

  const flux = hiapi("flux-2/text-to-image", "image");
  // Six pictures are cut to five, 1920x1080 is divided by 120 to give 16:9, and "high" becomes 4K.
  // The pictures also switch the model to its image-to-image form.
  await flux.submit({ images: Array(6).fill(FRAME), params: { size: "1920x1080", quality: "high" } });
  expect(await flux.sent()).toEqual([
    {
      model: "flux-2/image-to-image",
      input: { prompt: "a cat", aspect_ratio: "16:9", resolution: "4K", image_urls: Array(5).fill(FRAME) },
    },
  ]);
  const edit = hiapi("flux-2/image-to-image", "image");
  // The same model without a picture is refused while the body is built, so no request goes out.
  await expect(edit.submit()).rejects.toThrow("supports image-to-image only");
  expect(await edit.requests()).toEqual([]);

  const film = hiapi("veo-3.1/image-to-video");
  // Five seconds is neither listed nor among 4, 6 and 8, so 6 is sent. The field takes one
  // address, so the second frame is left out.
  await film.submit({ images: [FRAME, FRAME], params: { seconds: "5", resolution: "1080p", ratio: "9:16" } });
  expect(await inputsOf(film)).toEqual([
    {
      prompt: "a cat",
      aspect_ratio: "9:16",
      resolution: "1080p",
      duration: 6,
      generate_audio: true,
      image_url: FRAME,
    },
  ]);
  const speech = hiapi("qwen-audio-3.0-tts-plus", "audio");
  // "alloy" gives way to the adapter's own voice, and a speed of "0" becomes a rate of 1.
  await speech.submit({ params: { voice: "alloy", format: "wav", speed: "0" } });
  expect(await inputsOf(speech)).toEqual([{ text: "a cat", voice: "longanlingxin", format: "wav", rate: 1 }]);
});

test.each(["image", "video"] as const)(
  "references that nobody knows how to send keep an %s from being paid",
  async (of) => {
    const user = hiapi(`unheard-of-${of}`, of);
    await publish([]);
    const adapter = getMediaAdapter(`hiapi.${of}`) as RemoteMediaAdapter;
    // validate builds the body as submit does, so it meets the same error before anything is sent.
    await expect(adapter.validate?.(user.contextOf({ images: [FRAME] }))).rejects.toThrow("nothing was sent");
    await expect(user.submit({ images: [FRAME] })).rejects.toThrow("nothing was sent");
    expect(await user.requests()).toEqual([]);
    // Without references the unknown model is no obstacle, and the prompt goes out.
    await user.submit();
    // The list that knows the field is on its way when the user presses the button.
    void publish([{ id: `unheard-of-${of}`, category: of, input: [input("image_urls", "string[]")] }]);
    // The adapter remembers its wait and its body per context, so this needs a fresh one to see
    // the list being loaded.
    const context = user.contextOf({ images: [FRAME] });
    await adapter.validate?.(context);
    await user.submitContext(context);
    expect(await inputsOf(user)).toMatchObject([{ prompt: "a cat" }, { image_urls: [FRAME] }]);
  },
);

test("what the catalogue lists for a model is kept, and outlives a failed refresh", async () => {
  const kling = "kling-3.0-omni/image-to-video";
  const fields = [input("duration", "integer", [5, 10]), input("resolution", "string", ["480", "720"])];
  // The entry without inputs is dropped, which leaves the two models counted below.
  await publish([
    { id: kling, category: "video", input: [...fields, input("media", "object[]")] },
    { id: "Nano-Banana-2", category: "image", input: [input("resolution", "string", ["1024", "2048"])] },
    { id: "broken", category: "image" },
  ]);
  catalogAt("http://127.0.0.1:9");
  // The refresh fails, and the loader hands back the list it already had.
  expect((await loadHiapiCatalog({ force: true }))?.models).toHaveLength(2);

  const film = hiapi(kling);
  // "5" is listed and stays. "7" first becomes 6, which isn't listed either, so the first option,
  // 5, is sent.
  for (const seconds of ["5", "7"]) await film.submit({ images: [FRAME], params: { seconds } });
  const media = [{ type: "first_frame", url: FRAME }];
  // "720p" finds the listed "720" because both mean 720. The catalogue's media field wins over the
  // built-in image_urls for this name.
  expect(await inputsOf(film)).toMatchObject([{ duration: 5, resolution: "720", media }, { duration: 5 }]);
  const picture = hiapi("nano-banana-2", "image");
  // "2k" becomes "2K", read as 2 × 1024 = 2048, which matches the listed "2048".
  await picture.submit({ params: { resolution: "2k" } });
  expect(await inputsOf(picture)).toMatchObject([{ resolution: "2048" }]);
});

test("a submission is repeated to the letter with its key, however often the service wants to wait", async () => {
  await publish([]);
  const user = hiapi("nano-banana-pro", "image");
  // One context serves all attempts, since the body to repeat is remembered under it.
  const context = user.contextOf({ idempotencyKey: "key-1", params: { resolution: "2k" } });
  // Half a second is raised to the shortest wait, 90 seconds are cut to the longest, and a missing
  // header gives the usual one.
  const waits: [string | undefined, number][] = [
    ["0.5", 1_000],
    ["90", 30_000],
    [undefined, 2_000],
  ];
  for (const [after, retryAfterMs] of waits) {
    await user.answerNext({ status: 409, headers: after ? { "retry-after": after } : {} });
    await expect(user.submitContext(context)).rejects.toMatchObject({ idempotencyPending: true, retryAfterMs });
  }
  // A body built now would carry "1024" instead of "2K"; the repeated one must not change.
  await publish([{ id: "nano-banana-pro", category: "image", input: [input("resolution", "string", ["1024"])] }]);
  expect(getHiapiCatalog()?.models).toHaveLength(1);
  await user.submitContext(context);
  const requests = await user.requests();
  // Body and key are compared together, so a single distinct entry proves that all four requests
  // were equal.
  expect(new Set(requests.map(({ body, headers }) => JSON.stringify([body, headers["idempotency-key"]]))).size).toBe(1);
  expect(requests).toHaveLength(4);

  // Without an idempotency key, a 409 is an ordinary failure with the service's own message.
  await user.answerNext({ status: 409, body: { message: "conflict" } });
  await expect(user.submit()).rejects.toMatchObject({ message: "conflict", status: 409 });
  // A page of HTML is no message for the user, so a general text takes its place.
  await user.answerNext({ status: 502, body: "<html>Bad gateway</html>" });
  await expect(user.submit()).rejects.toMatchObject({ status: 502, message: expect.not.stringContaining("<") });
});
