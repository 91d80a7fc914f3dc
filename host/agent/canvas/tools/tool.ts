import type { AgentToolResult, ToolDefinition } from "@earendil-works/pi-coding-agent";
import type { TSchema } from "typebox";
import type { CanvasImageReadResult, CanvasImageRequest } from "#lib/desktop/agent.ts";
import type { AgentAttachmentImport, AgentCanvasOp, AgentCanvasSnapshot } from "#lib/desktop/agent-canvas.ts";
import type { CanvasOpReceipt } from "../../../../web/src/types/canvas.ts";
import type { GenerationStatusEntry } from "../generation-status.ts";
import type { AgentLibrary } from "../library.ts";
import type { Told } from "../told.ts";
import type { SessionFiles } from "./files.ts";

/** What the canvas tools of one session work with. */
export interface CanvasTools {
  /** The session's canvas as the page told it last. */
  snapshot(): AgentCanvasSnapshot;
  /** What was selected when the user sent the newest message that the agent has read. */
  selectedWhenAsked(): readonly string[] | undefined;
  told: Told;
  /** Sends a list to the canvas. Fails, with nothing sent, when a node would get options that its model doesn't know. */
  emit(ops: readonly AgentCanvasOp[]): Promise<CanvasOpReceipt[]>;
  generations(nodeIds?: readonly string[], limit?: number): GenerationStatusEntry[];
  readImage(request: Omit<CanvasImageRequest, "scope">, signal?: AbortSignal): Promise<CanvasImageReadResult>;
  library: AgentLibrary;
  files?: SessionFiles | undefined;
  /** Gives a file a node of its own on the canvas. */
  importFile(file: AgentAttachmentImport["attachment"]): void;
}

type Result = AgentToolResult<Record<string, unknown>>;
export const answer = (text: string): Result => ({ content: [{ type: "text", text }], details: { text } });

interface PictureFacts {
  mimeType: string;
  width: number;
  height: number;
  sizeBytes: number;
  transformed: boolean;
  oversized: boolean;
}
/** Puts a picture before the model's eyes. */
export function pictureResult(text: string, data: string, facts: PictureFacts, details: object = {}): Result {
  const { mimeType, width, height, sizeBytes, transformed, oversized } = facts;
  return {
    content: [
      { type: "text", text },
      { type: "image", data, mimeType },
    ],
    details: { text, ...details, image: { mimeType, width, height, sizeBytes, transformed, oversized } },
  };
}

interface CanvasTool<Args> extends Pick<ToolDefinition, "name" | "label" | "description" | "parameters"> {
  promptSnippet: string;
  /** Changes something, so that the other calls of a turn wait for it: each of them reads the canvas first. */
  changes?: true;
  run(args: Args, signal: AbortSignal | undefined): Result | string | Promise<Result | string>;
}

/** The runtime has checked the arguments by the parameters' schema. */
export function defineTool<Args>({ run, changes, ...described }: CanvasTool<Args>): ToolDefinition {
  return {
    ...described,
    ...(changes && { executionMode: "sequential" }),
    async execute(_id, args, signal) {
      const result = await run(args as Args, signal);
      return typeof result === "string" ? answer(result) : result;
    },
  };
}

/**
 * What the page made of a list: the given text when all of it was applied. `vital` is the operation that the text tells
 * of: with it the text is told whatever became of the others, or the agent would do the same again.
 */
export function outcomeText(
  receipts: readonly CanvasOpReceipt[],
  applied: string,
  vital?: AgentCanvasOp["type"],
): string {
  const failed = receipts.filter(({ status }) => status !== "applied");
  const reasons = failed.map(({ reason, opType }) => reason || opType);
  // A run's note is told by the tool that starts it.
  const notes = receipts.flatMap(({ reason, opType }) => (reason && opType !== "run_generation" ? reason : []));
  const said = [...receipts.flatMap(({ notice }) => notice ?? []), applied].join("。");
  if (failed.length === 0) return [said, ...notes].join("。");
  if (failed.length === receipts.length) return `操作未生效：${reasons[0]}`;
  const outcome = `已应用 ${receipts.length - failed.length} 条；跳过 ${failed.length} 条：${reasons.join("、")}`;
  const vitals = receipts.filter(({ opType }) => opType === vital);
  if (vitals.some(({ status }) => status === "applied")) return `${outcome}。${said}`;
  return vitals.length > 0 ? `主要操作未生效：${outcome}` : outcome;
}

const described = (description?: string) => (description ? { description } : {});
export const text = (description?: string): TSchema => ({ type: "string", ...described(description) });
export const filledText = (description?: string): TSchema => ({ ...text(description), minLength: 1 });
export const number = (description?: string, limits: object = {}): TSchema => ({
  type: "number",
  ...limits,
  ...described(description),
});
export const flag = (description?: string): TSchema => ({ type: "boolean", ...described(description) });
export const oneOf = (choices: readonly string[], description?: string): TSchema => ({
  ...text(description),
  enum: choices,
});
export const listOf = (items: TSchema, limits: object = {}): TSchema => ({ type: "array", items, ...limits });
/** Any record. */
export const record: TSchema = { type: "object" };
export const fields = (properties: Record<string, TSchema>, required: readonly string[] = []): TSchema => ({
  type: "object",
  properties,
  required,
});
