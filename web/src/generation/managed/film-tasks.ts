/*
 * Orders films on the plan and follows their tasks up to the finished file. Each order is first
 * planned against the chosen model, then its references are uploaded, and the task is asked for
 * last. A check without an order runs the same plan, so both refuse the same settings. A later
 * query reads the task by its id, maps its state to an outcome and downloads the film once it has
 * succeeded.
 */
import { translate } from "../../ui/i18n/runtime.ts";
import type { AdapterContext, AdapterQueryContext, RemoteQueryResult } from "../adapters/contract.ts";
import { failed, failedForGood } from "../adapters/task-request.ts";
import { RequestError } from "../shared/errors.ts";
import { record, textOf } from "../shared/json.ts";
import { assertMedium, whenThere } from "../shared/media-answer.ts";
import { beforeOrder } from "../tasks/last-orders.ts";
import { askManaged, downloadManaged } from "./client.ts";
import { pickManagedModel } from "./models.ts";
import { checkManagedVideo, selectedVideoSpec } from "./specs.ts";
import { readTask, taskPath } from "./tasks.ts";
import { type Reference, uploadReferences } from "./uploads.ts";

const KINDS = ["image", "audio", "video"] as const;

/** What a film is asked for, before its references are there. Fails when the plan would refuse it. */
async function plan({ config, params, images, audios = [], videos = [] }: AdapterContext) {
  const model = await pickManagedModel(config, "video");
  const settings = {
    vquality: textOf(params.resolution) || config.vquality,
    videoSeconds: String(params.seconds ?? config.videoSeconds),
  };
  // Blank seconds pass this check and get the default of the spec further down. With whole seconds
  // from 5 to 15, "7.5" is refused and "7" passes.
  const fault = checkManagedVideo(settings, model);
  const spec = selectedVideoSpec(settings, model);
  if (fault || !spec) throw new RequestError(fault ?? translate("settingsPanels.video.managedChooseSpec"));

  const given = { image: images, audio: audios, video: videos };
  const references = KINDS.flatMap((kind) => {
    const slots = (model.input_slots ?? []).filter((slot) => slot.kind === kind);
    const urls = given[kind];
    // References fill the slots of their kind by position, so the second image belongs to the
    // second image slot. An empty URL counts as missing.
    const missing = slots.find(({ required }, index) => required && !urls[index]);
    if (missing) {
      const texts = { model: model.name, field: missing.field };
      throw new RequestError(translate("apiErrors.managedVideoMissingReference", texts));
    }
    // A model with one image slot refuses two images, and a kind without slots refuses its first
    // reference.
    if (urls.length > slots.length) {
      const texts = {
        model: model.name,
        kind: translate(`settingsPanels.model.capabilities.${kind}`),
        count: slots.length,
      };
      throw new RequestError(translate("apiErrors.managedVideoUnexpectedReference", texts));
    }
    // The index starts again at 0 for each kind. The checks above leave a slot for each URL, so
    // the empty field is there for the type.
    return urls.map((url, index): Reference & { field: string } => ({
      kind,
      url,
      index,
      field: slots[index]?.field ?? "",
    }));
  });
  const seconds = settings.videoSeconds.trim() ? Number(settings.videoSeconds) : spec.duration.default;
  return { model, resolution: spec.resolution, seconds, references };
}

export async function validateFilm(context: AdapterContext): Promise<void> {
  await plan(context);
}

async function composeBody(context: AdapterContext): Promise<object> {
  const { config, prompt, signal } = context;
  const { model, resolution, seconds, references } = await plan(context);
  // Runs after the plan, so refused settings upload nothing. The ids are matched to the references
  // by position below, which needs both lists in the same order.
  const ids = await uploadReferences(config, references, signal);
  return {
    model: model.id,
    prompt,
    duration_milliseconds: Math.round(seconds * 1000),
    resolution,
    assets: Object.fromEntries(references.map(({ field }, index) => [field, ids[index]])),
    idempotency_key: crypto.randomUUID(),
  };
}

export async function submitFilm(context: AdapterContext): Promise<{ taskId: string }> {
  const { signal } = context;
  // What fails in here, such as an upload, counts as not ordered. The request below stays outside,
  // because once it is sent a lost connection leaves open whether the order arrived.
  const body = await beforeOrder(signal, () => composeBody(context));
  const answer = await askManaged({ path: "/v1/media/tasks", body, timeoutClass: "video", signal });
  const taskId = textOf(record(answer).id);
  if (!taskId) throw new RequestError(translate("apiErrors.noVideoTaskId"));
  return { taskId };
}

const PHASES: Readonly<Record<string, "delivering" | "settling" | "running">> = {
  delivering: "delivering",
  settle_pending: "settling",
  submitted: "running",
  running: "running",
};

export async function queryFilm(context: AdapterQueryContext): Promise<RemoteQueryResult> {
  const { taskId, recover, signal, onPhase } = context;
  const path = taskPath(taskId);
  const timeoutClass = "video";
  let task = readTask(await askManaged({ path, method: "GET", timeoutClass, signal }));
  // Happens at most once a query, and only on the user's demand. The answer replaces the task, so
  // the checks below judge its new state.
  if (recover && task.state === "delivery_blocked" && task.recovery === "retry_delivery") {
    task = readTask(await askManaged({ path: `${path}/recover`, timeoutClass, signal }));
  }
  const { state, error } = task;
  if (state === "delivery_blocked") {
    return failed(translate("canvas.remoteTask.deliveryBlocked", { code: error || "delivery_failed" }));
  }
  if (state === "failed") return failedForGood(error || translate("apiErrors.videoGenerationFailed"));
  // A state without an entry in PHASES is told as "queued".
  if (state !== "succeeded") return { status: "pending", phase: PHASES[state] ?? "queued" };
  await onPhase?.("downloading");
  const ask = () => downloadManaged({ path: `${path}/content`, method: "GET", timeoutClass, signal });
  const film = await whenThere(ask, signal, { isLate: recover });
  await assertMedium(film, translate("apiErrors.videoDownloadFailed"));
  // A file that comes without a type is passed on as MP4.
  return { status: "succeeded", result: { kind: "video", source: film, mimeType: film.type || "video/mp4" } };
}
