import { afterAll, beforeAll, expect, inject, test, vi } from "vitest";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { FRAME, outcome, taskUser } from "./task-user.ts";

beforeAll(() => {
  // Some expected messages are translated ones, so the language has to be fixed before any test
  // runs.
  setUiLanguage("en-US");
  vi.stubGlobal("__RUNTIME_CONFIG__", { "SERVICE_hiapi-catalog": inject("standIns") });
});
afterAll(() => {
  setUiLanguage("zh-CN");
  vi.unstubAllGlobals();
});

test.each([
  ["sora-2", {}],
  ["veo-3.1", { apiFormat: "gemini" }],
  ["MiniMax-H3", { provider: "minimax-cn" }],
  ["hailuo-2.3", { provider: "minimax-global" }],
  ["cogvideox-3", { provider: "zhipu" }],
  ["glm-image", { provider: "zhipu", capability: "image" }],
  ["nano-banana-2", { provider: "hiapi", capability: "image" }],
  ["veo-3.1/text-to-video", { provider: "hiapi" }],
  ["qwen-audio-3.0-tts-plus", { provider: "hiapi", capability: "audio" }],
  ["minimax-music-3", { provider: "hiapi", capability: "audio" }],
] as const)("%s is submitted, asked for and done, or fails in the service's words", async (name, channel) => {
  const one = taskUser(`task-${name}`, name, channel);
  const { taskId } = await one.submit();
  const answers = await outcome(one, taskId);
  expect(answers.slice(0, 2)).toMatchObject([{ status: "pending" }, { status: "pending" }]);
  // A channel without a capability is one for films, the same default as in `taskUser`.
  const kind = "capability" in channel ? channel.capability : "video";
  expect(answers[2]).toMatchObject({ status: "succeeded", result: { kind } });

  const lost = await one.submit({ prompt: "a cat [fail]" });
  expect((await outcome(one, lost.taskId)).at(-1)).toEqual({
    ...{ status: "failed", error: expect.stringMatching(/fail/) },
    hasNoResult: true,
  });

  // A refused or broken question must reject instead of returning a failed state, or a passing
  // fault would end a task that is still running.
  await one.answerNext({ status: 503, body: { error: { message: "busy" } } });
  await expect(one.query(taskId)).rejects.toMatchObject({ message: "busy", status: 503 });
  await one.answerNext({ lost: "cut" });
  await expect(one.query(taskId)).rejects.toMatchObject({ code: "ERR_NETWORK" });
});

test("a film of the common format is a form; its content is never taken from a message", async () => {
  const one = taskUser("task-form", "sora-2", {});
  const settings = { videoSeconds: "12", size: "9:16", vquality: "1080P" };
  // The ratio 9:16 becomes 720x1280, and the resolution travels in a field of its own. Eight
  // pictures are given, but only seven go out.
  const { taskId } = await one.submit({ settings, images: Array(8).fill(FRAME) });
  const [form] = await one.sent();
  const fields = form.slice(0, 6).map(({ name, value }: { name: string; value: string }) => [name, value]);
  expect(fields).toEqual([
    ["model", "sora-2"],
    ["prompt", "a cat"],
    ["seconds", "12"],
    ["size", "720x1280"],
    ["resolution_name", "1080p"],
    ["preset", "normal"],
  ]);
  expect(form.slice(6)).toMatchObject(Array(7).fill({ name: "input_reference[]", type: "image/png" }));

  const task = (body: object) => one.answerNext({ body });
  // Two answers serve one question: the relative address isn't taken as the film, so its content
  // is asked for, and that request gets an error message. It has to be thrown and not handed on as
  // a film.
  await task({ status: "completed", url: "/relative.mp4" });
  await task({ error: { message: "expired" } });
  await expect(one.query(taskId)).rejects.toThrow("expired");
  // Without any status, a nested address is enough to count as finished.
  await task({ code: 0, data: { content: { video_url: "https://films.invalid/1" } } });
  expect(await one.query(taskId)).toMatchObject({ result: { source: "https://films.invalid/1" } });
  await task({ status: "expired" });
  expect(await one.query(taskId)).toMatchObject({ status: "failed", hasNoResult: true });
  // The ID is found inside `data` and turned from the number 7 into text; the word "success" as a
  // code is no error. Code 7 below is one, and code 0 without a task still fails.
  await task({ code: "success", data: { task_id: 7 } });
  expect(await one.submit()).toEqual({ taskId: "7" });
  await task({ code: 7, msg: "no credit" });
  await expect(one.submit()).rejects.toThrow("no credit");
  await task({ code: 0 });
  await expect(one.submit()).rejects.toThrow("The API did not return a video task");
});

test.each([
  ["sora-2", {}],
  ["cogvideox-3", { provider: "zhipu" }],
] as const)("%s is never sent again by the browser when a kept connection is cut", async (name, channel) => {
  // Each model has a key of its own, so the count of sent requests at the end covers this case
  // alone.
  const one = taskUser(`task-cut-${name}`, name, channel);
  // The second request goes out on the connection of the first.
  await one.answerNext({ headers: { connection: "keep-alive" }, body: { id: "1" } });
  // The first order must have left its connection open, because a browser may repeat a request by
  // itself only when a reused connection breaks. A third POST would be the same film ordered
  // twice.
  await one.answerNext({ lost: "late" });
  expect(await one.submit()).toEqual({ taskId: "1" });
  await expect(one.submit()).rejects.toMatchObject({ code: "ERR_NETWORK" });
  expect(await one.sent()).toHaveLength(2);
});

test("a film of MiniMax outlives the answer that there were too many questions", async () => {
  const one = taskUser("minimax-busy", "hailuo-2.3", { provider: "minimax-cn" });
  // The code arrives inside the body, so the status 429 expected below comes from the adapter.
  await one.answerNext({ body: { base_resp: { status_code: 1002, status_msg: "rate limit" } } });
  await expect(one.query("1")).rejects.toMatchObject({ message: "rate limit", status: 429 });
});

test("a film that its service refuses to show can only be made anew, and the service says why", async () => {
  const hailuo = taskUser("refused-hailuo", "hailuo-2.3", { provider: "minimax-cn" });
  // This code isn't among the busy ones, and it stands beside the status "Fail"; together they
  // make the refusal final, with the service's own words as the error.
  const base_resp = { status_code: 1027, status_msg: "sensitive" };
  await hailuo.answerNext({ body: { status: "Fail", base_resp } });
  expect(await hailuo.query("1")).toEqual({ status: "failed", error: "sensitive", hasNoResult: true });
  const veo = taskUser("refused-veo", "veo-3.1", { apiFormat: "gemini" });
  // Here the operation counts as done but holds no film, only the reasons for filtering it, and
  // the first reason becomes the error.
  const generateVideoResponse = { raiMediaFilteredCount: 1, raiMediaFilteredReasons: ["a known face"] };
  await veo.answerNext({ body: { done: true, response: { generateVideoResponse } } });
  expect(await veo.query("models/veo/operations/1")).toMatchObject({ error: "a known face", hasNoResult: true });
  const glm = taskUser("refused-glm", "glm-image", { provider: "zhipu", capability: "image" });
  await glm.answerNext({ body: { task_status: "FAIL", error: { code: "1301", message: "unsafe" } } });
  expect(await glm.query("1")).toEqual({ status: "failed", error: "unsafe", hasNoResult: true });
});

test("Gemini's film is fetched with the key, and an operation is a plain path", async () => {
  const one = taskUser("task gemini", "veo-3.1", { apiFormat: "gemini" });
  // The pixel size is sent as the ratio 9:16, and the data URL is split into its bytes and type.
  // In the next order the web address is left out of the body, and "auto" sends no ratio.
  const { taskId } = await one.submit({ images: [FRAME], params: { ratio: "720x1280" } });
  await one.submit({ images: ["https://pictures.invalid/1"], params: { ratio: "auto" } });
  const image = { bytesBase64Encoded: btoa("a picture"), mimeType: "image/png" };
  expect(await one.sent()).toEqual([
    { instances: [{ prompt: "a cat", image }], parameters: { aspectRatio: "9:16" } },
    { instances: [{ prompt: "a cat" }], parameters: {} },
  ]);
  await one.setTasks("done");
  // The space in the key shows that it is encoded when it is put into the address.
  const source = expect.stringMatching(/\/media\/film\.mp4\?.*alt=media&key=task%20gemini$/);
  // A leading slash in the ID is tolerated, but the name below would climb out of its path and is
  // refused when submitting.
  expect(await one.query(`/${taskId}`)).toMatchObject({ result: { source } });
  await one.answerNext({ body: { name: "models/../../secrets" } });
  await expect(one.submit()).rejects.toThrow("Gemini returned an invalid video operation name");
});

// The rows cover the limits: 20 seconds is cut to 15, and 3 is raised to 5 for the max model,
// which has no 2K either. The older interface knows two lengths, so 8 becomes 6 and 12 becomes 10,
// and the longer film loses 1080P.
test.each([
  ["MiniMax-H3", { seconds: "20", ratio: "1920x1080" }, { duration: 15, resolution: "768P", ratio: "16:9" }],
  ["minimax-h3-max", { seconds: 3, resolution: "2K" }, { model: "MiniMax-H3-Max", duration: 5, resolution: "768P" }],
  ["hailuo-3.0", { resolution: "2k", ratio: "1000×1000" }, { model: "hailuo-3.0", resolution: "2K", ratio: "1:1" }],
  ["hailuo-2.3", { seconds: 8, resolution: "1080p" }, { prompt: "a cat", duration: 6, resolution: "1080P" }],
  ["hailuo-2.3", { seconds: "12", resolution: "1080p" }, { duration: 10, resolution: "768P" }],
] as const)("%s gets what its interface takes of %o", async (name, params, body) => {
  // The parameters are part of the key because one model appears twice, and each row expects
  // exactly one request.
  const one = taskUser(`minimax-${name}-${JSON.stringify(params)}`, name, { provider: "minimax-cn" });
  await one.submit({ params });
  expect(await one.sent()).toMatchObject([body]);
});

test("Zhipu takes ratios as sizes; other sizes, and pictures to draw from, are refused before anything is sent", async () => {
  const image = taskUser("zhipu-image", "glm-image", { provider: "zhipu", capability: "image" });
  // The ratio 16:9 becomes 1728x960, a pixel size passes unchanged, and "auto" becomes 1280x1280.
  for (const size of ["16:9", "2048x1152", "auto"]) await image.submit({ params: { size } });
  expect((await image.sent()).map(({ size }) => size)).toEqual(["1728x960", "2048x1152", "1280x1280"]);
  await expect(image.submit({ params: { size: "0x100" } })).rejects.toThrow("Zhipu image size must be");
  await expect(image.submit({ images: [FRAME] })).rejects.toThrow("glm-image");

  const film = taskUser("zhipu-video", "cogvideox-3", { provider: "zhipu" });
  // Both the text "false" and an empty setting must switch the sound off; taken as a plain truth
  // value, "false" would switch it on. An empty size leaves the field out.
  await film.submit({ params: { size: "3:4", generateAudio: "false" }, images: [FRAME] });
  await film.submit({ settings: { size: "", videoGenerateAudio: "" } });
  expect(await film.sent()).toEqual([
    { model: "cogvideox-3", prompt: "a cat", image_url: FRAME, with_audio: false, size: "720x1280" },
    { model: "cogvideox-3", prompt: "a cat", with_audio: false },
  ]);
  // Success without a film is thrown, so the task isn't recorded as failed for good.
  await film.answerNext({ body: { task_status: "SUCCESS", video_result: [] } });
  await expect(film.query("1")).rejects.toThrow("Zhipu did not return a video result URL");
});
