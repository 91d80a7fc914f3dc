/*
 * Plays services whose work takes a while: one request starts a task and gets its id, later ones
 * ask how far it is. Each service translates the same four states into its own words and shape of
 * answer. The tasks themselves live in the tasks module, and looking at one moves it on, so
 * progress depends on the number of questions and not on time. Results are addresses under the
 * server's own media paths, carrying the start of the prompt. A service returns undefined to pass
 * a request on to the next.
 */
import { fieldOf, type StandInReply, type StandInService } from "./contract.ts";
import { film } from "./media.ts";
import { lookAt, promptOf, startTask, type TaskState } from "./tasks.ts";

const MISSING: StandInReply = { status: 404, body: { error: { message: "no such task" } } };

/** The answer for a task in its state; none of them knows the tasks of others. */
const told = (id: string | undefined, answer: (state: TaskState) => StandInReply): StandInReply => {
  // Each call counts as one look. Unless a state was set for the key, an ordinary task is queued
  // at the first question, running at the second and done at the third. Code that needs the state
  // twice must therefore reuse it, not ask again.
  const state = id === undefined ? undefined : lookAt(id);
  return state ? answer(state) : MISSING;
};

/** Where a task's result lies: what it shows follows from what was asked for. */
const resultUrl = (origin: string, file: "film.mp4" | "picture.png" | "tone.mp3", id = ""): string =>
  `${origin}/media/${file}?of=${encodeURIComponent(promptOf(id).slice(0, 99))}`;

/**
 * Gives the first group of the pattern, decoded, or undefined without a match. Decoding matters
 * for ids with a colon, which may arrive as "video%3A7" and must become "video:7".
 */
const pathId = (path: string, pattern: RegExp) => {
  const id = pattern.exec(path)?.[1];
  return id && decodeURIComponent(id);
};

const openai: StandInService = (request) => {
  const { method, path, body } = request;
  if (method === "POST" && path === "/v1/videos") {
    return { body: { id: startTask(request, fieldOf(body, "prompt")), object: "video", status: "queued" } };
  }
  if (method !== "GET" || !path.startsWith("/v1/videos/")) return undefined;
  // The pattern has no end mark, so it finds the id with "/content" behind it as well.
  const id = pathId(path, /^\/v1\/videos\/([^/]+)/);
  if (path.endsWith("/content")) {
    // Fetching the film reads only the prompt and doesn't count as a look.
    return { headers: { "content-type": "video/mp4" }, body: film(id && promptOf(id)) };
  }
  const states = { queued: "queued", running: "in_progress", done: "completed", failed: "failed" };
  return told(id, (state) => ({
    body: { id, status: states[state], ...(state === "failed" && { error: { message: "the film failed" } }) },
  }));
};

const gemini: StandInService = (request, origin) => {
  const { method, path, body } = request;
  // Without this header the request is left to the services further down the list.
  if (!request.headers["x-goog-api-key"]) return undefined;
  if (method === "POST" && path.endsWith(":predictLongRunning")) {
    const [instance] = fieldOf(body, "instances") as unknown[];
    // The name is made to fit the path read below: put behind "/v1beta/", it leads back to the
    // task.
    return { body: { name: `models/veo/operations/${startTask(request, fieldOf(instance, "prompt"))}` } };
  }
  const id = pathId(path, /^\/v1beta\/models\/veo\/operations\/([^/]+)$/);
  if (!id) return undefined;
  // The address already has a query, so more is added with "&".
  const video = { uri: `${resultUrl(origin, "film.mp4", id)}&alt=media` };
  return told(id, (state) => {
    // A failure also counts as done here; the error in place of a response tells it apart.
    if (state === "failed") return { body: { done: true, error: { message: "the film failed" } } };
    const response = { generateVideoResponse: { generatedSamples: [{ video }] } };
    return { body: state === "done" ? { done: true, response } : { name: id } };
  });
};

const OK = { status_code: 0, status_msg: "success" };

const minimax: StandInService = (request, origin) => {
  const { method, path, query, body } = request;
  if (method === "POST" && path === "/v1/video_generation") {
    return { body: { task_id: startTask(request, fieldOf(body, "prompt")), base_resp: OK } };
  }
  if (method === "POST" && path === "/v2/video_generation") {
    // The whole content is stored as JSON text. Marks such as "[fail]" survive in it, so a prompt
    // can still steer the task.
    return { body: { task_id: startTask(request, JSON.stringify(fieldOf(body, "content"))), base_resp: OK } };
  }
  // The file id is the task id handed out by the query below, which is how the prompt is found
  // again. No look is counted.
  if (path === "/v1/files/retrieve")
    return { body: { file: { download_url: resultUrl(origin, "film.mp4", query.file_id) }, base_resp: OK } };
  if (path === "/v1/query/video_generation") {
    const states = { queued: "Queueing", running: "Processing", done: "Success", failed: "Fail" };
    return told(query.task_id, (state) => ({
      body: { status: states[state], file_id: state === "done" ? query.task_id : "", base_resp: OK },
    }));
  }
  const id = pathId(path, /^\/v2\/query\/video_generation\/([^/]+)$/);
  if (!id) return undefined;
  const states = { queued: "queued", running: "running", done: "succeeded", failed: "failed" };
  // Address and error text are present in each state, so a client has to go by the status alone.
  return told(id, (state) => ({
    body: {
      task: {
        status: states[state],
        content: { url: resultUrl(origin, "film.mp4", id) },
        error: { message: "the film failed" },
      },
    },
  }));
};

const zhipu: StandInService = (request, origin) => {
  const { path, body } = request;
  const kind = { "/async/images/generations": "image", "/videos/generations": "video" }[path];
  // The kind is put before the id, as in "video:7", and split off again when the result is asked
  // for. The task is stored under the bare id, so the prefix must not reach the lookup.
  if (kind) return { body: { id: `${kind}:${startTask(request, fieldOf(body, "prompt"))}` } };
  const [made, id] = pathId(path, /^\/async-result\/([^/]+)$/)?.split(":") ?? [];
  if (!made) return undefined;
  // This service doesn't tell waiting from running, so the first two looks give the same word.
  const states = { queued: "PROCESSING", running: "PROCESSING", done: "SUCCESS", failed: "FAIL" };
  // Both kinds of result are offered, whatever kind was started.
  const results = {
    image_result: [{ url: resultUrl(origin, "picture.png", id) }],
    video_result: [{ url: resultUrl(origin, "film.mp4", id) }],
  };
  return told(id, (state) => ({ body: { task_status: states[state], ...(state === "done" && results) } }));
};

const hiapi: StandInService = (request, origin) => {
  const { method, path, body } = request;
  if (path === "/docs/models.json") return { body: { models: [] } };
  if (method === "POST" && path === "/v1/tasks") {
    const input = fieldOf(body, "input");
    // The text is used only where the input has no prompt.
    return { body: { data: { taskId: startTask(request, fieldOf(input, "prompt") ?? fieldOf(input, "text")) } } };
  }
  const id = pathId(path, /^\/v1\/tasks\/([^/]+)$/);
  if (!id) return undefined;
  const states = { queued: "queued", running: "handling", done: "success", failed: "fail" };
  // One result of each kind, since the task doesn't record which was wanted; the client picks by
  // type.
  const output = [
    { type: "image", url: resultUrl(origin, "picture.png", id) },
    { type: "video", url: resultUrl(origin, "film.mp4", id) },
    { type: "audio", url: resultUrl(origin, "tone.mp3", id) },
  ];
  return told(id, (state) => ({
    body: { data: { status: states[state], ...(state === "done" && { output }), message: "the task failed" } },
  }));
};

/** Says that a failed task is completed, and tells the failure where its result is asked for. */
const fal: StandInService = (request, origin) => {
  const { method, path, body } = request;
  // Past this line the service answers whatever the path is; one it can't read ends as a missing
  // task.
  if (!request.headers.authorization?.startsWith("Key ")) return undefined;
  if (method === "POST") return { body: { request_id: startTask(request, fieldOf(body, "prompt")) } };
  // Matches "/a/b/requests/7" and "/a/b/requests/7/status"; the last group is set only for the
  // second and chooses between state and result. Both questions count as looks.
  const [, id, status] = /^\/[^/]+\/[^/]+\/requests\/([^/]+)(\/status)?$/.exec(path) ?? [];
  return told(id, (state) => {
    const states = { queued: "IN_QUEUE", running: "IN_PROGRESS", done: "COMPLETED", failed: "COMPLETED" };
    if (status) return { body: { status: states[state] } };
    if (state === "failed") return { status: 422, body: { detail: "the task failed" } };
    const video = { url: resultUrl(origin, "film.mp4", id), content_type: "video/mp4" };
    const image = { url: resultUrl(origin, "picture.png", id), content_type: "image/png" };
    return { body: { images: [image], video } };
  });
};

const autodl: StandInService = (request, origin) => {
  const { method, path, body } = request;
  // What follows the prefix is free for a POST, which starts a task; otherwise it should read
  // "result/" and an id, or the task is missing.
  const rest = /^\/api\/v1\/comfyui\/comfyui_workflow\/(.+)$/.exec(path)?.[1];
  if (!rest) return undefined;
  if (method === "POST")
    return { body: { code: "Success", data: { task_id: startTask(request, fieldOf(body, "prompt")) } } };
  const states = { queued: "QUEUED", running: "RUNNING", done: "SUCCESS", failed: "FAILED" };
  const id = pathId(rest, /^result\/([^/]+)$/);
  const url = resultUrl(origin, "film.mp4", id);
  // The preview comes first, so a client that takes the first entry gets the wrong address;
  // output_type marks the real one.
  const results = [
    { type: "video", output_type: "preview", url: `${url}&preview` },
    { type: "video", output_type: "output", url, file_type: "mp4" },
  ];
  return told(id, (state) => ({
    body: {
      code: "Success",
      // The service repeats what it was sent, the key with it.
      data: { status: states[state], results: state === "done" ? results : [], message: `refused: ${request.key}` },
    },
  }));
};

/**
 * The order counts: fal takes each request whose authorization starts with "Key ", whatever its
 * path, so it stands before those that go by path.
 */
export const taskServices: readonly StandInService[] = [fal, autodl, openai, gemini, minimax, zhipu, hiapi];
