import { isRefetchable } from "../../generation/tasks/node-task.ts";
import { isActiveRemoteStatus, type RemoteMediaTask } from "../../types/remote-task.ts";
import { stopGeneration } from "../open/actions/stop-generation.ts";
import { lentCanvas } from "../open/canvas-host.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import { isLost, latestTaskOf, offerOf } from "./node-tasks.ts";

// What was paid for is neither thrown away nor paid once more. The texts go to the agent as they are.

const UNKNOWN =
  "的提交结果未知（submission_unknown），系统将凭幂等键自动重试至截止时间后自动放行；禁止手动重跑，只能继续用 generation_get_status 查询";

const lost = (task: RemoteMediaTask) => {
  const head = `的上一个远端任务为 ${task.status}`;
  return isRefetchable(task)
    ? `${head}：timed_out 只是本地停止跟踪，远端可能仍在执行或结果待交付；重跑会产生新的付费提交（force 也不放行），删除节点或新建节点重跑同一内容同样被禁止。请保留节点并告知用户在节点上点击「${offerOf(task)}」恢复原任务拉取产物；远端确认失败后由用户手动决定是否重试`
    : `${head}，没有可以取回的结果；重跑会产生新的付费提交（force 也不放行）。请告知用户由他决定：在节点上点击「${offerOf(task)}」重新生成，或手动删除节点`;
};

/** What makes something for the node now: a long task, or the page itself. */
function workOn(
  { canvasId, aborts }: CanvasHost,
  nodeId: string,
): { status: string; submittedAt?: number } | undefined {
  const task = latestTaskOf(canvasId, nodeId);
  if (task && isActiveRemoteStatus(task.status)) return task;
  return aborts.isRunning(nodeId) ? { status: "running" } : undefined;
}

/**
 * Why the node can't be made anew. With `force` the work on it is ended first, which the answer then notes; what may
 * have been paid for stays in any case.
 */
export async function makeWay(
  host: CanvasHost,
  nodeId: string,
  force: boolean,
): Promise<{ refusal: string } | { note: string }> {
  const work = workOn(host, nodeId);
  if (!work) {
    const task = latestTaskOf(host.canvasId, nodeId);
    if (task?.status === "submission_unknown") return { refusal: `节点 ${nodeId} ${UNKNOWN}` };
    return task && isLost(task) ? { refusal: `节点 ${nodeId} ${lost(task)}` } : { note: "" };
  }
  const { status, submittedAt } = work;
  const waited = submittedAt ? `，已等待 ${Math.max(0, Math.round((Date.now() - submittedAt) / 1000))} 秒` : "";
  const busy = `节点 ${nodeId} 已有进行中任务（${status}${waited}）。请先用 generation_get_status 查询该节点；确要放弃当前任务重跑，传 force=true`;
  const canvas = lentCanvas(host.canvasId);
  if (!force || !canvas) return { refusal: busy };
  await stopGeneration(canvas, nodeId);
  return workOn(host, nodeId) ? { refusal: busy } : { note: `已打断旧任务（${status}）。` };
}

/** Why a key frame can't be made once more: the one before may have been paid for and still come. */
export function frameRefusal({ canvasId }: CanvasHost, nodeId: string): string | undefined {
  const task = latestTaskOf(canvasId, nodeId);
  if (task?.status === "submission_unknown") return `节点 ${nodeId} ${UNKNOWN}`;
  // One that its service has failed may be drawn better. Whether one without an id was drawn, nobody knows.
  const isOpen = task?.status === "timed_out" || (task && isLost(task) && !task.remoteTaskId);
  return isOpen ? `节点 ${nodeId} ${lost(task)}` : undefined;
}

/** Why these nodes can't be deleted: with one of them the way to its result would be gone. */
export function deletionRefusal(canvasId: string, nodeIds: readonly string[]): string | undefined {
  const kept = nodeIds.flatMap((id) => {
    const task = latestTaskOf(canvasId, id);
    return task && isLost(task) ? [{ id, task }] : [];
  });
  const { task } = kept.find((one) => isRefetchable(one.task)) ?? kept[0] ?? {};
  if (!task) return undefined;
  const head = `节点 ${kept.map(({ id }) => id).join("、")} 存在失败/超时的远端任务（failed/timed_out）`;
  const offer = `「${offerOf(task)}」`;
  return isRefetchable(task)
    ? `${head}：远端可能仍在执行或结果待交付，删除节点会丢失${offer}的恢复入口、已付费产物将无法取回；请保留节点，引导用户在节点上手动${offer}，确认远端失败后由用户手动删除`
    : `${head}，没有可以取回的结果；请告知用户由他手动删除，或在节点上点击${offer}重新生成`;
}
