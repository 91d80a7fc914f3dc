/*
 * Begins generations and storyboard frames that an agent asks for, and answers as soon as a run
 * has started or its node is placed, without waiting for the result. Both entry points first check
 * the request and whether existing work stands in the way, and answer with a refusal if so. What
 * passes goes to `begin`, which gives the generator a quieter host and settles on whichever comes
 * first, the generator's callback or its end.
 */
import { useRemoteTaskStore } from "../../generation/tasks/task-store.ts";
import { findStoryboardNode, storyboardImageStateOf } from "../../lib/script/shot-nodes.ts";
import { scriptOf } from "../../project/model/script-node.ts";
import { type CanvasOp, isFields, isText } from "../../project/ops/canvas-op.ts";
import type { GenerationMode } from "../../types/canvas.ts";
import { generateFromNode } from "../generation/generate-node.ts";
import { generationModeOf, promptToSendAgain } from "../generation/prompt-text.ts";
import { findNode } from "../generation/run.ts";
import { noteFilmOfFrame } from "../generation/script/note-film.ts";
import { generateShotStoryboard } from "../generation/script/storyboard.ts";
import { hasUsersFrameSince } from "../generation/script/users-frames.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import { applied, idText, invalid, missingNode, type OpOutcome, skipped } from "./outcome.ts";
import { frameRefusal, makeWay } from "./paid-work.ts";

/**
 * Typed as unknown so that `includes` takes a mode that hasn't been checked yet.
 */
const MODES: readonly unknown[] = ["image", "video", "audio", "text"] satisfies GenerationMode[];
const NOT_SET_UP = "模型尚未配置，未开始生成；请让用户先在设置中完成配置";
/**
 * Has no subject of its own: `startStoryboard` puts the shot's number in front.
 */
const USERS_FRAME = "用户刚刚已自行准备好，未重复生成；只在用户要求重做时再生成";
const WITHOUT_TASK =
  "该模式不产生远端任务记录（文本生成或同步链路），可用 generation_get_status 以 node_status 来源观察";

/**
 * Starts a run while the user works on: selection, panels and dialogs stay as they are. Answers once it has begun, or
 * with why it hasn't.
 */
function begin(
  host: CanvasHost,
  start: (host: CanvasHost, answer: (outcome: OpOutcome) => void) => Promise<void>,
): Promise<OpOutcome> {
  // The last thing the generator told the user; a later message replaces an earlier one.
  let told = "";
  const aside: CanvasHost = {
    ...host,
    // These must stand after the spread of `host`, or the real functions would win.
    select: () => {},
    selectConnection: () => {},
    openPanel: () => {},
    // Instead of a dialog opening over the user's work, the agent gets to know what is lacking.
    openSettings: () => {
      told = NOT_SET_UP;
    },
    // The user still gets the message; the agent gets it too, in the outcome.
    notify(kind, text, options) {
      told = text;
      host.notify(kind, text, options);
    },
  };
  return new Promise((resolve) => {
    // Runs when the generator ends, well or with an error. After an answer it changes nothing, as
    // a promise settles once; without one, the run didn't begin and the last message says why.
    const end = () => resolve(skipped(told || "未开始生成：没有可用的提示词，或已被停止"));
    const answer = (outcome: OpOutcome) => resolve({ ...outcome, ...(told && { notice: told }) });
    start(aside, answer).then(end, end);
  });
}

/**
 * Blank text counts as none, but other text comes back untrimmed.
 */
const textOf = (value: unknown) => (isText(value) && value.trim() ? value : undefined);

/** The answer to a "run_generation", given when its run has begun. */
export async function startGeneration(host: CanvasHost, op: CanvasOp): Promise<OpOutcome> {
  const { nodeId, mode: asked } = op;
  if (!isText(nodeId) || !nodeId) return invalid("run_generation 缺少 nodeId");
  // Must come before the check against `MODES`, which lacks "script" and would call it invalid.
  if (asked === "script") return skipped(host.t("canvas.agent.scriptGenerationRemoved"));
  if (asked !== undefined && !MODES.includes(asked)) return invalid(`run_generation.mode 无效：${idText(asked)}`);
  const node = findNode(host, nodeId);
  if (!node) return missingNode(nodeId);
  // The cast holds because the check above lets through only undefined or one of the four modes.
  // The asked mode goes before the node's own, and that before the one its type suggests.
  const mode = (asked as GenerationMode | undefined) ?? node.metadata.generationMode ?? generationModeOf(node.type);

  // Text skips the check for work in the way. Only a real `true` forces; the string "true"
  // doesn't.
  const way = mode === "text" ? { note: "" } : await makeWay(host, nodeId, op.force === true);
  if ("refusal" in way) return skipped(way.refusal);
  const prompt = textOf(op.prompt) ?? promptToSendAgain(node.metadata);
  return begin(host, (aside, answer) =>
    generateFromNode(aside, nodeId, mode, prompt, {
      onPlaced(resultId) {
        if (mode === "video") noteFilmOfFrame(host, resultId);
      },
      // Only the first task is reported. With an empty list `taskId` is undefined, and the reason
      // tells the agent to watch the node instead.
      onStarted({ nodeId: resultId, taskIds: [taskId] }) {
        // The store may not have the task; the answer then goes without a status.
        const task = useRemoteTaskStore.getState().tasks.find(({ id }) => id === taskId);
        const reason = `${way.note}${taskId ? "" : WITHOUT_TASK}`;
        answer(
          applied({
            nodeIds: [resultId],
            ...(reason && { reason }),
            ...(taskId && { taskId }),
            ...(task && { taskStatus: task.status }),
          }),
        );
      },
    }),
  );
}

/**
 * The answer to a "script_generate_storyboard", given when the key frame has its node: whoever looks at the canvas then
 * finds it there, and doesn't ask for it again.
 */
export async function startStoryboard(
  host: CanvasHost,
  { nodeId, shotId, settings }: CanvasOp,
  askedAt = performance.now(),
): Promise<OpOutcome> {
  const node = findNode(host, idText(nodeId));
  if (!node) return missingNode(nodeId);
  const script = scriptOf(node);
  if (!script) return skipped(`不是脚本节点：${node.id}`);
  const shot = script.output.shots.find((one) => one.shotId === shotId);
  if (!shot) return skipped(`镜头不存在：${idText(shotId)}`);
  const frame = findStoryboardNode(script.output, shot.shotId, (id) => findNode(host, id));
  const isReady = storyboardImageStateOf(frame) === "ready";
  // A finished frame alone is no reason to refuse: it must be the user's, and from after the agent
  // was asked.
  if (isReady && hasUsersFrameSince(host.canvasId, node.id, shot.shotId, askedAt)) {
    return skipped(`镜头 #${shot.no} 的分镜图${USERS_FRAME}`);
  }
  const refusal = frameRefusal(host, script.output.storyboardNodes?.[shot.shotId] ?? "");
  if (refusal) return skipped(refusal);
  // Only a record under `settings.metadata` is passed on; settings of another shape are dropped
  // without an error.
  const metadata = isFields(settings) && isFields(settings.metadata) ? settings.metadata : undefined;
  return begin(host, (aside, answer) =>
    generateShotStoryboard(aside, node.id, shot.shotId, {
      ...(metadata && { settings: metadata }),
      onPlaced: (frameId) => answer(applied({ nodeIds: [frameId] })),
    }),
  );
}
