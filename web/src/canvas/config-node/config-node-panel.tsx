/*
 * Draws the face of a configuration node and starts or stops its generation. The node's metadata,
 * the inputs connected to it and the user's settings are brought together into a shown prompt, a
 * list of references and a reason why it can't run, if there is one. Changes go to the board and
 * come back through `useNode`, so the panel keeps no state of its own.
 */
import { PencilLine } from "lucide-react";
import { useMemo } from "react";
import { useLocalAiConfig } from "../../generation/config/ai-config-store.ts";
import { useLibraryAssetCandidates } from "../../generation/library/use-library-references.ts";
import { resolveAutodlWorkflow } from "../../generation/tasks/autodl-workflow.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { cn } from "../../ui/controls/cn.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { generateFromNode } from "../generation/generate-node.ts";
import { countUpstreamInputs, summarizeUpstreamInputs } from "../generation/input-summary.ts";
import { promptOf } from "../generation/prompt-text.ts";
import { useUpstreamInputs } from "../generation/use-inputs.ts";
import { clampGenerationCount } from "../node-settings/node-config.ts";
import { useNodeSettings } from "../node-settings/use-node-settings.ts";
import { changeMetadata, togglePanel } from "../open/actions/change-node.ts";
import { askToStopGeneration } from "../open/actions/stop-generation.ts";
import { useCanvas, useNode } from "../open/canvas-context.ts";
import { canvasHost } from "../open/canvas-host.ts";
import { revealResult } from "../open/view/reveal-panel.ts";
import { GenerationControls } from "../prompt/generation-controls.tsx";
import { nameMentions } from "../prompt/mention-names.ts";
import { useIsRunning } from "../prompt/use-running.ts";
import { ConfigRunButton } from "./config-run-button.tsx";
import { GenerationModeSwitch } from "./generation-mode-switch.tsx";
import { ReferenceSummary } from "./reference-summary.tsx";
import { differsFromGeneral, missingForRun } from "./run-rules.ts";
import "./config-node.css";

/** The face of a configuration node: what it makes, of what, with which model, and whether it can. */
export function ConfigNodePanel({ nodeId }: { nodeId: string }) {
  // The node may be missing. Checking that here lets `Panel` call its hooks with a node in hand,
  // in the same order at each render.
  const node = useNode(nodeId);
  return node ? <Panel node={node} /> : null;
}

function Panel({ node }: { node: CanvasNode }) {
  const { t } = useTranslation();
  const canvas = useCanvas();
  const { board } = canvas;
  const isRunning = useIsRunning(node.id);
  const inputs = useUpstreamInputs(node.id);
  const assets = useLibraryAssetCandidates();
  const user = useLocalAiConfig();

  // A node without a mode counts as an image node; `run` below has to fall back to the same.
  const mode = node.metadata.generationMode ?? "image";
  const config = useNodeSettings(user, node, mode);
  // The same settings without the node: what the user has in general for this mode. The dot beside
  // the controls appears when the node departs from them.
  const general = useNodeSettings(user, undefined, mode);
  // Kept between renders while inputs and mode stay the same.
  const { textPreview, groups } = useMemo(() => summarizeUpstreamInputs(inputs, mode), [inputs, mode]);
  const prompt = promptOf(node.metadata);
  // Mentions are shown by name. A prompt of nothing but spaces is empty after `trim`, so the text
  // from the inputs takes its place, and failing that the face says there is no prompt.
  const shownPrompt = nameMentions(prompt.trim(), inputs, assets) || textPreview;
  // Judged by the node's own prompt and the number of inputs, not by the shortened text on show. A
  // workflow matters only to video, so the other modes pass undefined.
  const missing = missingForRun({
    mode,
    prompt,
    counts: countUpstreamInputs(inputs),
    workflow: mode === "video" ? resolveAutodlWorkflow(config) : undefined,
  });

  // Reads the node from the board at the click, not from the last render, so that the run takes
  // the latest prompt and mode. If the node is gone by then, nothing happens.
  const run = () => {
    const metadata = board.node(node.id)?.metadata;
    if (!metadata) return;
    // Not waited for: whether it runs comes from `useIsRunning`. As soon as the result has its
    // node, the view is brought to it, long before the result itself need be there.
    void generateFromNode(
      canvasHost(canvas.canvasId),
      node.id,
      metadata.generationMode ?? "image",
      promptOf(metadata),
      { onPlaced: (resultId) => revealResult(canvas, node.id, resultId) },
    );
  };
  // The face itself has the cursor for moving the node; the parts that are operated set it back to
  // the default and are marked with `data-canvas-no-zoom`. The button gets the count after
  // clamping, so its label shows a number within the allowed range even when the stored setting is
  // outside it.
  return (
    <div className="config-node @container flex size-full cursor-move flex-col justify-between p-3 text-(--node-text) text-[13px]">
      <div className="flex items-center justify-between gap-2">
        <span className="truncate font-medium">{t("canvas.configNode.title")}</span>
        <div data-canvas-no-zoom className="shrink-0 cursor-default">
          <GenerationModeSwitch
            mode={mode}
            onChange={(generationMode) => changeMetadata(board, node.id, { generationMode })}
          />
        </div>
      </div>
      <div data-canvas-no-zoom className="flex cursor-default items-center gap-1 rounded-lg bg-item-hover pl-2.5">
        <span className={cn("flex-1 truncate leading-8", !shownPrompt && "text-(--node-faint)")}>
          {shownPrompt || t("canvas.configNode.noPrompt")}
        </span>
        <IconButton
          icon={PencilLine}
          label={t("canvas.configNode.compose")}
          onClick={() => togglePanel(board, node.id)}
        />
      </div>
      {groups.length > 0 && <ReferenceSummary groups={groups} />}
      <div data-popover-clear className="flex flex-col gap-2">
        <div data-canvas-no-zoom className="-mx-1 flex cursor-default items-center gap-1.5">
          <GenerationControls node={node} mode={mode} config={config} placement="topRight" />
          {differsFromGeneral(mode, node.metadata, config, general) && (
            <span
              data-testid="config-override-dot"
              title={t("canvas.configNode.overrideTitle")}
              className="mr-1 size-[5px] shrink-0 rounded-full bg-warning"
            />
          )}
        </div>
        <ConfigRunButton
          mode={mode}
          count={clampGenerationCount(config.count)}
          isRunning={isRunning}
          missing={missing}
          onGenerate={run}
          onStop={() => void askToStopGeneration(canvas, node.id)}
        />
      </div>
    </div>
  );
}
