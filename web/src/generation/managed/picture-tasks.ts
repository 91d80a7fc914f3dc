/*
 * Orders pictures on the plan and brings their tasks to a result. An order is planned against the
 * model, its references are uploaded, and the body is kept for its context, so that a repeat sends
 * the same. A query reads the task and maps its state to an outcome, with the picture as a data
 * URL when it has succeeded. When the user asks for recovery, a task that stands still is first
 * set going, and the state after that is the one judged.
 */
import type { ManagedModelDescriptor } from "../../lib/desktop/managed-models.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { clampImageCount } from "../adapters/context.ts";
import type { AdapterContext, AdapterQueryContext, RemoteQueryResult } from "../adapters/contract.ts";
import { failed, failedForGood } from "../adapters/task-request.ts";
import { isAbort, RequestError } from "../shared/errors.ts";
import { readFileAsDataUrl } from "../shared/files.ts";
import { record, textOf } from "../shared/json.ts";
import { assertMedium } from "../shared/media-answer.ts";
import { beforeOrder } from "../tasks/last-orders.ts";
import { askManaged, downloadManaged } from "./client.ts";
import { pickManagedModel } from "./models.ts";
import { resolveManagedSpecSize } from "./specs.ts";
import { type ManagedTask, readTask, taskPath, unknownSubmissionText } from "./tasks.ts";
import { uploadReferences } from "./uploads.ts";

const MOST_REFERENCES = 16;
/**
 * Waits after the first and the second failure; a third one finds no delay and is thrown, so there
 * are at most three attempts.
 */
const DOWNLOAD_RETRY_MS = [1_000, 3_000];

const slotsOf = ({ input_slots = [] }: ManagedModelDescriptor) => input_slots.filter(({ kind }) => kind === "image");

/** What a task is asked for, before its references are there. Fails when the plan would refuse it. */
async function plan({ config, images }: AdapterContext) {
  const model = await pickManagedModel(config, "image");
  if (images.length === 0 && slotsOf(model).some(({ required }) => required)) {
    throw new RequestError(translate("apiErrors.managedImageMissingReference", { model: model.name }));
  }
  // The name takes the place of the id because the size check uses it in its messages alone. A
  // ratio that isn't offered throws here, before anything is uploaded.
  return { model, resolution: resolveManagedSpecSize({ ...config, model: model.name }, model.spec) };
}

export async function validatePicture(context: AdapterContext): Promise<void> {
  await plan(context);
}

async function composeBody(context: AdapterContext): Promise<object> {
  const { config, prompt, images, idempotencyKey, signal } = context;
  const { model, resolution } = await plan(context);
  const references = images.slice(0, MOST_REFERENCES).map((url, index) => ({ kind: "image" as const, url, index }));
  const ids = await uploadReferences(config, references, signal);
  const slots = slotsOf(model);
  // Ids take the fields of the image slots by position, and further ones get a numbered name. With
  // the single slot "first", two pictures become "first" and "ref_image_1".
  return {
    model: model.id,
    prompt,
    resolution,
    count: clampImageCount(context),
    assets: Object.fromEntries(ids.map((id, index) => [slots[index]?.field ?? `ref_image_${index}`, id])),
    idempotency_key: idempotencyKey,
  };
}

/** A repeated request says exactly what the first one said. */
const bodies = new WeakMap<AdapterContext, object>();

export async function submitPicture(context: AdapterContext): Promise<{ taskId: string }> {
  const { signal } = context;
  const body = bodies.get(context) ?? (await beforeOrder(signal, () => composeBody(context)));
  // Kept before the request, so an order whose answer got lost can be repeated with the same body
  // and key. If composing fails, nothing is kept and the next try starts afresh.
  bodies.set(context, body);
  const answer = await askManaged({ path: "/v1/media/tasks", body, timeoutClass: "image", signal });
  const taskId = textOf(record(answer).id);
  if (!taskId) throw new RequestError(translate("apiErrors.noImageTaskId"));
  return { taskId };
}

async function download(taskId: string, signal?: AbortSignal): Promise<string> {
  for (let attempt = 0; ; attempt += 1) {
    try {
      const path = `${taskPath(taskId)}/content`;
      const picture = await downloadManaged({ path, method: "GET", timeoutClass: "image", signal });
      await assertMedium(picture, translate("apiErrors.noImageReturned"));
      return await readFileAsDataUrl(picture);
    } catch (error) {
      const status = Number(record(error).status);
      const delay = DOWNLOAD_RETRY_MS[attempt];
      // An error without a status gives NaN, which matches none of these, so it is thrown at once.
      if (signal?.aborted || !delay || !(status === 404 || status === 429 || status >= 500)) throw error;
      await new Promise((resolve) => setTimeout(resolve, delay));
      // Notices an abort that came during the wait, before another request goes out.
      signal?.throwIfAborted();
    }
  }
}

/** Asked again by the user, a task that stands still is set going: its order confirmed, its result sent once more. */
async function recoverPicture(task: ManagedTask, recover: () => Promise<ManagedTask>): Promise<ManagedTask> {
  // Confirming may reveal a blocked delivery, so the second check looks at the new answer. There
  // is no loop: one query sets a task going twice at most.
  const isOpen = task.state === "submission_unknown" && task.recovery === "confirm_submission";
  const confirmed = isOpen ? await recover() : task;
  const isBlocked = confirmed.state === "delivery_blocked" && confirmed.recovery === "retry_delivery";
  return isBlocked ? recover() : confirmed;
}

export async function queryPicture(context: AdapterQueryContext): Promise<RemoteQueryResult> {
  const { taskId, recover = false, signal, onPhase } = context;
  const ask = (step = "", method: "GET" | "POST" = "GET") =>
    askManaged({ path: `${taskPath(taskId)}${step}`, method, timeoutClass: "image", signal }).then(readTask);
  const found = await ask();
  const task = recover ? await recoverPicture(found, () => ask("/recover", "POST")) : found;
  const { state, recovery, error } = task;
  switch (state) {
    case "delivery_blocked":
      return failed(translate("canvas.remoteTask.deliveryBlocked", { code: error || "delivery_failed" }));
    case "succeeded":
      await onPhase?.("downloading");
      try {
        return { status: "succeeded", result: { kind: "image", sources: [await download(taskId, signal)] } };
      } catch (cause) {
        // A cancelled download must reach the caller. Other failures leave the task pending, since
        // the picture is finished and a later query can fetch it.
        if (signal?.aborted || isAbort(cause)) throw cause;
        return { status: "pending", phase: "downloading" };
      }
    case "submission_unknown":
      return { status: "submission_unknown", error: unknownSubmissionText(task, taskId) };
    case "failed":
      return failedForGood(error || translate("apiErrors.imageGenerationFailed"));
    case "delivering":
      return { status: "pending", phase: "delivering" };
    case "settle_pending":
      return { status: "pending", phase: "settling" };
  }
  // Reached by states without a case above. An order that still awaits confirmation is told as
  // queued, the rest as running.
  if (state === "reconciling" || recovery === "confirm_submission") {
    return { status: "pending", phase: "queued", recoveryPhase: "confirming" };
  }
  return { status: "pending", phase: "running", ...(recover && { recoveryPhase: "fetching" as const }) };
}
