/*
 * Drives the AutoDL adapter through a taskUser, from preparing references to the outcome of a
 * task, and compares what was sent with what the user is told. Answers are set up with setTasks or
 * answerNext before the call that is to meet them. Messages are compared in English, so the
 * interface language is switched for the whole run and set to zh-CN at the end.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { uploadImage } from "../../../project/media/image-store.ts";
import { setUiLanguage } from "../../../ui/i18n/runtime.ts";
import { FRAME, outcome, taskUser } from "../task-user.ts";
import { buildAutodlEndpoint } from "./adapter.ts";
import { bindAutodlReferences, prepareAutodlMedia } from "./references.ts";

/**
 * The adapter logs submissions and bindings with console.info; the spy keeps them out of the test
 * output.
 */
const log = vi.spyOn(console, "info").mockReturnValue();
beforeAll(() => setUiLanguage("en-US"));
afterAll(() => {
  setUiLanguage("zh-CN");
  log.mockRestore();
});

const TEXT = "minimax_h3_b99_001";
/**
 * This workflow needs a picture and a sound and takes no prompt, while the one above takes a
 * prompt and no pictures.
 */
const LIPS = "minimax_h3_image_audio_to_video";
const autodl = (key: string, workflow: string) => taskUser(key, workflow, { provider: "autodl" });
/**
 * A well-formed data address of an audio type, which also serves below as a wrong picture.
 */
const sound = `data:audio/mpeg;base64,${btoa("a sound")}`;

test("a workflow is run with the bare token, which no message repeats", async () => {
  const user = autodl("group-token", TEXT);
  // The length is a text here and must arrive as the number 5. The ratio has no place in the
  // request, and the exact comparison of the body below proves that it is left out.
  const params = { seconds: "5", resolution: "736p横", ratio: "16:9" };
  const { taskId } = await user.submit({ params });
  const source = expect.stringMatching(/\/media\/film\.mp4\?of=a%20cat$/);
  // Earlier answers may still be pending, so only the last one is compared.
  expect((await outcome(user, taskId)).at(-1)).toMatchObject({ status: "succeeded", result: { source } });
  const [post, ask] = await user.requests();
  expect(post).toMatchObject({
    path: `/api/v1/comfyui/comfyui_workflow/${TEXT}`,
    headers: { authorization: "group-token" },
  });
  expect(post?.body).toEqual({ prompt: "a cat", duration: 5, resolution: "736p横" });
  expect(ask?.path).toBe(`/api/v1/comfyui/comfyui_workflow/result/${taskId}`);

  await user.setTasks("failed");
  // A status of failed is the service's own verdict, hence hasNoResult; the key inside its message
  // is already replaced.
  expect(await user.query(taskId)).toEqual({ status: "failed", error: "refused: [redacted]", hasNoResult: true });
  await user.answerNext({ status: 400, body: { msg: `bad ${FRAME} for group-token` } });
  const error = await user.submit().catch((refused: unknown) => refused);
  expect(error).toMatchObject({ message: "bad [media] for [redacted]", status: 400 });
  // An array as second argument names the keys to write. That brings in message and cause even
  // where they are not enumerable, which a plain stringify of an Error would leave out.
  expect(JSON.stringify(error, ["message", "cause", "response", "data", "config"])).not.toContain("group-token");
  await user.answerNext({ status: 401 });
  await expect(user.query(taskId)).rejects.toThrow("Invalid AutoDL token");
  // Without any response there is no status, so the code is what identifies the failure.
  await user.answerNext({ lost: "cut" });
  await expect(user.submit()).rejects.toMatchObject({ code: "ERR_NETWORK" });
});

// The rows reach different checks: 7.5 lies within 1–15 but is not whole, " " has a length of 1
// but is blank, and the sound given as a picture fills its slot and fails only by its type.
test.each([
  [TEXT, { params: { seconds: 7.5 } }, "Duration must be 1–15 seconds (whole numbers)."],
  [TEXT, { params: { resolution: "720p" } }, "Choose a resolution supported by this workflow."],
  [TEXT, { prompt: " " }, "This workflow requires a prompt of 1–10000 characters."],
  [TEXT, { images: [FRAME] }, "This workflow accepts at most 0 Image references. Update your selection."],
  [LIPS, { images: [FRAME] }, "Missing or unavailable reference: Audio 1"],
  [LIPS, { images: [sound], audios: [sound] }, /^Unsupported format for ref_image_0\. Accepted: image\/jpeg/],
  ["veo", {}, "Unsupported AutoDL workflow. Choose one from the list."],
])("%s with %j is refused before anything is sent", async (workflow, given, message) => {
  const user = autodl("autodl-refused", TEXT);
  const config = { ...user.contextOf().config, model: workflow };
  await expect(user.submit({ config, ...given })).rejects.toThrow(message);
  // The refusal must come from validation, so not even one request may have gone out.
  expect(await user.requests()).toEqual([]);
});

test("references are read where they are kept, and go to the workflow's inputs in their order", async () => {
  const user = autodl("lips", LIPS);
  const { storageKey } = await uploadImage(`${user.url}/media/picture.png`);
  const image = { id: "i", name: "face.png", type: "image/png", dataUrl: "", storageKey };
  // The .invalid domain never resolves, so the test passes only if this address is handed on
  // unread.
  const audio = { id: "s", name: "voice.mp3", type: "audio/mpeg", url: "https://sounds.invalid/1.mp3" };
  const references = { prompt: "unused", referenceImages: [image], referenceAudios: [audio] };
  expect(bindAutodlReferences(LIPS, references)).toEqual({
    prompt: "unused",
    promptUsed: false,
    bindings: [
      { sourceId: "i", kind: "image", field: "ref_image_0", label: "Image 1" },
      { sourceId: "s", kind: "audio", field: "ref_audio_0", label: "Audio 1" },
    ],
  });
  const settings = { videoSeconds: "", vquality: "480p横" };
  const config = user.config({ name: LIPS, capability: "video" }, settings);
  // The prepared context lacks a channelId, which the caller has to add.
  await user.submitContext({ channelId: "a", ...(await prepareAutodlMedia(config, references)) });
  const ref_image_0 = expect.stringMatching(/^data:image\/png;base64,./);
  // The empty length is sent as 5, under the name that this workflow gives to its duration.
  expect(await user.sent()).toEqual([{ audio_duration: 5, resolution: "480p横", ref_image_0, ref_audio_0: audio.url }]);
  const gone = { ...references, referenceImages: [{ ...image, storageKey: "image:gone" }] };
  // An SVG is not among the accepted types, yet it passes the binding because it is turned into a
  // JPEG when it is read.
  const lines = new Blob(['<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'], { type: "image/svg+xml" });
  const drawing = { ...image, type: lines.type, storageKey: (await uploadImage(lines)).storageKey };
  const drawn = await prepareAutodlMedia(config, { ...references, referenceImages: [drawing] });
  expect(drawn.images).toEqual([expect.stringMatching(/^data:image\/jpeg;/)]);
  await expect(prepareAutodlMedia(config, gone)).rejects.toThrow("Missing or unavailable reference: image:gone");
});

test("the service's root and its interface are one address", () => {
  const roots = ["https://a.invalid/", "https://a.invalid/api/v1/", "https://a.invalid/api/v1/comfyui"];
  expect(new Set(roots.map((root) => buildAutodlEndpoint(root, "x"))).size).toBe(1);
  // In turn: an unknown path, a query, credentials in the address, and no scheme.
  for (const wrong of ["https://a.invalid/v2", "https://a.invalid/?a", "https://a:b@a.invalid", "a.invalid"]) {
    expect(() => buildAutodlEndpoint(wrong, "x")).toThrow("Invalid AutoDL address");
  }
});
