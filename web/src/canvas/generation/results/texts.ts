/*
 * Writes the texts of a run into one text node. Each text has its id and a waiting item before a
 * request goes out; the requests then run side by side, and each updates its own item by that id.
 * A failed text doesn't stop its neighbours. Once all have ended, the node is closed and the
 * source settled, unless the run was stopped.
 */
import { randomId } from "../../../lib/ids.ts";
import { closeTexts, showText, waitingText } from "../../../project/model/node-results.ts";
import { NODE_TYPE_DEFAULTS } from "../../../project/model/node-types.ts";
import type { CanvasNode, TextItem } from "../../../types/canvas.ts";
import { clampGenerationCount } from "../../node-settings/node-config.ts";
import type { Payload } from "../payload.ts";
import { errorText, keepRun, type Run, updateNode } from "../run.ts";
import { writeText } from "../write-text.ts";
import { placeResult } from "./result-node.ts";
import { settleSource } from "./settle.ts";

/**
 * Empty for a source that is missing, blank or of another type. Only the check is trimmed: " Once.
 * " comes back with its spaces.
 */
export function textToRevise(source: CanvasNode | undefined): string {
  const content = source?.type === "text" ? (source.metadata.content ?? "") : "";
  return content.trim() && content;
}

/** Writes all texts side by side. */
export async function generateTexts(run: Run, payload: Payload): Promise<void> {
  const { host, source, config, controller, onStarted } = run;
  const ids = Array.from({ length: clampGenerationCount(config.textCount) }, () => `text-${randomId()}`);
  const { width, height } = NODE_TYPE_DEFAULTS.text;
  const nodeId = placeResult(run, {
    type: "text",
    fallbackTitle: "Generated Text",
    prompt: payload.prompt,
    size: { width, height },
    metadata: {
      prompt: payload.prompt,
      status: "loading",
      fontSize: 14,
      model: config.model,
      reasoningEffort: config.reasoningEffort,
      textCount: config.textCount,
      texts: ids.map(waitingText),
      primaryTextId: ids[0],
      content: "",
    },
  });
  onStarted?.({ nodeId, taskIds: [] });
  const failures: string[] = [];
  await Promise.all(
    ids.map(async (id) => {
      const put = (item: TextItem) => updateNode(host, nodeId, (node) => showText(node, item));
      try {
        const content = await writeText(run, payload, (text) => put({ id, status: "loading", content: text }));
        put({ id, status: "success", content });
        if (ids.length > 1) void keepRun(run);
      } catch (error) {
        // A stop is no failure: the item isn't marked and nothing is added for the notice.
        if (controller.signal.aborted) return;
        const errorDetails = errorText(host, error);
        failures.push(errorDetails);
        put({ id, status: "error", content: "", errorDetails });
      }
    }),
  );
  if (controller.signal.aborted) return;
  const [failure] = failures;
  const isAnyDone = failures.length < ids.length;
  // With three texts and two failures, 3 - 2 = 1 is left, and the stack is folded.
  if (ids.length - failures.length <= 1) host.expandStack(nodeId, false);
  if (failure) host.notify("error", isAnyDone ? host.t("canvas.projectPage.partialTextFailed") : failure);
  updateNode(host, nodeId, (node) => closeTexts(node, failure ?? host.t("canvas.projectPage.generationFailed")));
  // What was sent quotes the text before: the next revision is told from the start.
  if (isAnyDone && textToRevise(source)) {
    // The empty string stands before the spread, so words already in the composer win over it.
    updateNode(host, nodeId, (node) => ({ ...node, metadata: { composerContent: "", ...node.metadata } }));
  }
  // One finished text is enough for the run to count as a success.
  settleSource(run, isAnyDone ? undefined : failure);
}
