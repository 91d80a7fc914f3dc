/*
 * Registers a tool that holds the agent up, either for a plain pause or until generation nodes are
 * settled. The choice falls on whether any node ids are left after trimming. Each call puts a
 * handle into a shared set, through which new input or the end of the session cancels all waits
 * that are running. Waits on nodes also draw on a time budget that is filled again at the start of
 * each agent run.
 */
import type { AgentToolResult, ExtensionFactory } from "@earendil-works/pi-coding-agent";
import type { TSchema } from "typebox";
import type { ToolSummary } from "../types.ts";
import {
  describeWait,
  formatDuration,
  SYSTEM_CLOCK,
  type WaitClock,
  type WaitStatusSource,
  waitForNodes,
} from "./wait-for-nodes.ts";

/**
 * Used both as the snippet and as the guideline of the tool, so a change here shows in both
 * places.
 */
const GUIDELINE =
  "提交生成后立即调用 wait，并把生成节点 id 传入 nodeIds（图片建议 seconds=120，视频建议 300）：宿主等到全部节点到终态或有节点失败才返回，期间不会插入其他工具调用。超时后带相同 nodeIds 继续等待；多次续等仍超时，就向用户报告当前状态。不传 nodeIds 的等待只用于与生成无关的停顿（约 30～60 秒）。不要把 wait 和 generation_get_status 放进同一批并行调用。";
export const WAIT_TOOL_SUMMARY = {
  name: "wait",
  label: "Wait",
  promptSnippet: GUIDELINE,
} as const satisfies ToolSummary;

/**
 * The model learns the limits from this text alone or from the schema. The 5 s, 30 s, 300 and 1800
 * are written out by hand and must follow the constants here and in wait-for-nodes.ts.
 */
const DESCRIPTION = `Pauses inside the host; no model inference is spent meanwhile. mode is always "block".

With nodeIds (1-20 ids of generation nodes) the host looks at its local record of generations every 5 s. It returns once all nodes are terminal. It returns early with outcome "failed" when a node failed or was interrupted: deal with that failure, don't wait on. It returns early with outcome "not_found" when nothing was known of the open ids for 30 s: check with generation_get_status, never submit again blindly. seconds may be 1-1800; about 120 suits images, 300 videos. After outcome "timeout" wait again with the same nodeIds; after several timeouts tell the user how things stand instead of waiting on.

Without nodeIds it is a plain pause of 1-300 whole seconds, only for what has nothing to do with generation.

Never put wait and generation_get_status into one parallel batch. Cancelling ends the waiting, not the generations. Time that went by doesn't prove that a generation succeeded.`;

/**
 * The schema allows up to 1800 for both kinds of wait, since the lower limit depends on whether
 * nodeIds are given. The pause checks that itself.
 */
const PARAMETERS: TSchema = {
  type: "object",
  required: ["seconds", "reason"],
  properties: {
    seconds: {
      type: "number",
      minimum: 1,
      maximum: 1800,
      description:
        "等待秒数（1-1800）。传 nodeIds 时可取长值（图片建议 120、视频建议 300，超时可续等）；不传 nodeIds 的 blind 等待运行时上限 300 秒，超限会被拒绝。",
    },
    reason: { type: "string", description: "在等什么（一句话，会显示给用户）" },
    nodeIds: {
      type: "array",
      minItems: 1,
      maxItems: 20,
      items: { type: "string", description: "生成节点 id（来自提交类工具回执）" },
      description: "生成节点 id 列表：传入后进入 smart 等待，宿主轮询到全部终态/早退条件才返回",
    },
    mode: { type: "string", enum: ["block"], default: "block" },
  },
};
interface WaitArguments {
  seconds: number;
  reason: string;
  nodeIds?: string[];
  mode?: string;
}

const BLIND_MAX_SECONDS = 300;
const SMART_MAX_SECONDS = 1800;
/** What smart waits may take together within one run of the agent. */
const RUN_BUDGET_MS = 3_600_000;

interface WaitOptions {
  /** Without it only plain pauses work. */
  status?: WaitStatusSource | undefined;
  clock?: WaitClock | undefined;
}

export const createWaitExtension =
  ({ status, clock = SYSTEM_CLOCK }: WaitOptions): ExtensionFactory =>
  (pi) => {
    // A set, because several calls may wait at the same time and a cancel has to reach them all.
    const active = new Set<AbortController>();
    const cancelAll = () => {
      for (const wait of active) wait.abort();
    };
    let budgetMs = RUN_BUDGET_MS;
    pi.on("agent_start", () => {
      budgetMs = RUN_BUDGET_MS;
    });
    // Input that an extension sends leaves the waits alone; any other input ends them.
    pi.on("input", ({ source }) => {
      if (source !== "extension") cancelAll();
    });
    pi.on("session_shutdown", cancelAll);

    async function pause({ seconds, reason }: WaitArguments, signal: AbortSignal, report: Report) {
      // The integer test also turns away NaN and texts that look like numbers.
      if (!Number.isInteger(seconds) || seconds < 1 || seconds > BLIND_MAX_SECONDS) {
        throw new Error("wait seconds 必须为 1-300（blind 模式）；传 nodeIds 时上限 1800。");
      }
      const start = clock.now();
      report(`等待 ${formatDuration(seconds * 1000)}：${reason}`);
      await clock.sleep(seconds * 1000, signal);
      const elapsedMs = clock.now() - start;
      const outcome = signal.aborted ? "cancelled" : "completed";
      const text = `${signal.aborted ? "等待已取消" : "等待结束"}（${formatDuration(elapsedMs)}）。`;
      return resultOf(text, { outcome, mode: "block", elapsedMs });
    }

    async function waitSmart(
      nodeIds: readonly string[],
      { seconds, reason }: WaitArguments,
      signal: AbortSignal,
      report: Report,
    ) {
      // Fractions are rounded down here, unlike in a pause: 90.5 waits 90 s, and 0.5 becomes 0 and
      // is refused. The negated test below also catches NaN, for which every comparison is false.
      const whole = Math.floor(seconds);
      if (!(whole >= 1 && whole <= SMART_MAX_SECONDS)) {
        throw new Error("wait seconds 必须为 1-1800（nodeIds 模式）。");
      }
      // With 3000 s of the 3600 s used up, a wait of 900 s gets only 600 s and then ends as a
      // timeout.
      const allowedMs = Math.min(whole * 1000, budgetMs);
      if (allowedMs <= 0) {
        throw new Error("smart wait 的本次运行等待预算（3600s）已耗尽；请向用户报告当前生成状态，不要继续等待。");
      }
      if (!status) {
        throw new Error("当前运行环境不支持按节点等待（缺少状态源）；请改用无 nodeIds 的 wait。");
      }
      const start = clock.now();
      report(`等待 ${nodeIds.length} 个生成节点（最长 ${formatDuration(allowedMs)}）：${reason}`);
      const onPoll = (elapsedMs: number) => report(`等待中（已等 ${formatDuration(elapsedMs)}）：${reason}`);
      try {
        const result = await waitForNodes({ nodeIds, allowedMs, status, clock, signal, onPoll });
        const { outcome, elapsedMs, trigger } = result;
        const details = { outcome, mode: "block", smart: true, elapsedMs, ...(trigger ? { trigger } : {}) };
        return resultOf(describeWait(result), details);
      } finally {
        // Charged in any case, also after a cancel or an error. Waits that run side by side each
        // take off their full time, so the budget is kept from falling below zero.
        budgetMs = Math.max(0, budgetMs - (clock.now() - start));
      }
    }

    pi.registerTool({
      ...WAIT_TOOL_SUMMARY,
      description: DESCRIPTION,
      promptGuidelines: [GUIDELINE],
      parameters: PARAMETERS,
      async execute(_id, params, signal, onUpdate) {
        const wait = params as WaitArguments;
        if (wait.mode !== undefined && wait.mode !== "block") throw new Error('wait supports only mode="block".');
        // Blank ids are dropped, so a list of nothing but blanks becomes a plain pause with its
        // lower limit.
        const nodeIds = (wait.nodeIds ?? []).map((id) => id.trim()).filter(Boolean);
        const smart = nodeIds.length > 0;
        const report: Report = (text) => onUpdate?.(resultOf(text, { kind: "duration", smart }));
        const handle = new AbortController();
        // Either the runtime's signal, if there is one, or the handle ends the wait.
        const ended = AbortSignal.any([handle.signal, ...(signal ? [signal] : [])]);
        active.add(handle);
        try {
          // The await matters: without it the finally block would run at once and take the handle
          // out of the set while the wait goes on, and no cancel would reach it.
          return await (smart ? waitSmart(nodeIds, wait, ended, report) : pause(wait, ended, report));
        } finally {
          active.delete(handle);
        }
      },
    });
  };

type Report = (text: string) => void;

const resultOf = (text: string, details: unknown): AgentToolResult<unknown> => ({
  content: [{ type: "text", text }],
  details,
});
