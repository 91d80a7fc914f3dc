/*
 * Sends lists of canvas operations to the page and turns its answers into promises. emit files a
 * resolver under a fresh request id, sends the envelope and waits. The handler on the door checks
 * the shape of an answer and passes it to receive, which looks that resolver up again. Receipts or
 * the timer, whichever comes first, settle the promise, so a silent page gives a receipt of its
 * own kind rather than an error.
 */
import { fieldsOf, isText } from "#lib/agent/plain.ts";
import { isValidSessionId } from "#lib/agent/session.ts";
import { AGENT } from "#lib/desktop/agent.ts";
import type { AgentOpsRequest } from "#lib/desktop/agent-canvas.ts";
import type { CanvasOpReceipt } from "../../../web/src/types/canvas.ts";
import type { HostContext } from "../../context.ts";
import type { SendEnvelope, SessionRuntimeState } from "../types.ts";

const RECEIPT_TIMEOUT_MS = 5000;
const TIMED_OUT = "无法确认画布是否已应用（超时）";
/** A generation with many references takes its time to begin. An agent that asked for it again would pay twice. */
const MAY_STILL_BEGIN =
  "生成可能仍在准备，稍后会自行开始。不要重新提交；过一会儿用 canvas_get_state 找到对应节点，再用 wait 等待";

function timedOut(ops: readonly unknown[]): CanvasOpReceipt {
  const startsWork = ops.some((op) => /^run_generation$|^script_generate/.test(String(fieldsOf(op)?.type)));
  // A list with run_generation, or with a type that starts with script_generate, also gets the
  // advice to wait. For a list that only moves nodes the bare timeout is told.
  const reason = startsWork ? `${TIMED_OUT}。${MAY_STILL_BEGIN}` : TIMED_OUT;
  // The index -1 belongs to no operation: this one receipt stands for the whole list.
  return { opIndex: -1, opType: "timeout", status: "skipped", reason };
}

/** Hands operations to the page, which answers each with a receipt. */
export function sendOperations({ door }: Pick<HostContext, "door">, send: SendEnvelope) {
  const pending = new Map<string, { sessionId: string; complete(receipts: CanvasOpReceipt[]): void }>();

  /** A session can only answer for what it was asked. */
  function receive(sessionId: string, requestId: string, receipts: CanvasOpReceipt[]): boolean {
    const request = pending.get(requestId);
    if (request?.sessionId !== sessionId) return false;
    const sound = receipts.filter(isReceipt);
    // If no receipt is sound the request stays open, so a later answer or the timer can still
    // settle it.
    if (sound.length > 0) request.complete(sound);
    return true;
  }

  const stop = door.with({ refusal: "untrusted_sender" }).handle(
    AGENT.sendOpsReceipts,
    ([sessionId, requestId, receipts]) => {
      if (!isValidSessionId(sessionId)) throw new Error("非法 Agent sessionId");
      if (!isText(requestId) || !requestId.trim()) throw new Error("非法 ops 回执 requestId");
      if (!Array.isArray(receipts)) throw new Error("非法 ops 回执");
      return [sessionId, requestId, receipts];
    },
    (answer) => receive(...answer),
  );

  return {
    stop,
    async emit({ sessionId }: SessionRuntimeState, ops: readonly unknown[]): Promise<CanvasOpReceipt[]> {
      if (ops.length === 0) return [];
      const requestId = crypto.randomUUID();
      const { promise, resolve } = Promise.withResolvers<CanvasOpReceipt[]>();
      const timer = setTimeout(resolve, RECEIPT_TIMEOUT_MS, [timedOut(ops)]);
      // This must come before send: a page that answers at once would otherwise find no request,
      // and its receipts would be refused.
      pending.set(requestId, { sessionId, complete: resolve });
      send({ sessionId, kind: "ops", payload: { type: "ops", ops: [...ops], requestId } satisfies AgentOpsRequest });
      const receipts = await promise;
      clearTimeout(timer);
      // From here on a late answer finds nothing, and receive gives false.
      pending.delete(requestId);
      return receipts;
    },
  };
}

function isReceipt(raw: unknown): raw is CanvasOpReceipt {
  const { opIndex, opType, status } = fieldsOf(raw) ?? {};
  const isKnown = status === "applied" || status === "skipped" || status === "invalid";
  return isKnown && typeof opIndex === "number" && isText(opType);
}
