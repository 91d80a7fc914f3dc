/*
 * Lets the user write a node's prompt and start or stop its generation. Mode and settings come
 * from the node, references follow from them, and usePromptText gives the text and its writer.
 * That one prompt feeds the small box, the large editor, the request preview and the run. Enter in
 * the small box and the run button both call run, which checks for itself whether it may start.
 */
import { Maximize2 } from "lucide-react";
import { useMemo, useState } from "react";
import { useLocalAiConfig } from "../../generation/config/ai-config-store.ts";
import { useLibraryAssetCandidates } from "../../generation/library/use-library-references.ts";
import { resolveAutodlWorkflow } from "../../generation/tasks/autodl-workflow.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { CanvasNode, GenerationMode } from "../../types/canvas.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { type MessageKey, useTranslation } from "../../ui/i18n/runtime.ts";
import { generateFromNode } from "../generation/generate-node.ts";
import { mentionReferences } from "../generation/mention-references.ts";
import { generationModeOf, isEditing } from "../generation/prompt-text.ts";
import { waitsForFrame } from "../generation/script/ready-frame.ts";
import { usePickedNodes } from "../generation/use-inputs.ts";
import { useNodeSettings } from "../node-settings/use-node-settings.ts";
import { askToStopGeneration } from "../open/actions/stop-generation.ts";
import type { CanvasState } from "../open/board.ts";
import { useCanvas } from "../open/canvas-context.ts";
import { canvasHost } from "../open/canvas-host.ts";
import { panelArea, revealResult } from "../open/view/reveal-panel.ts";
import { RequestPreview } from "../settings/request-preview.tsx";
import { wantsAnew } from "./ask-before-anew.ts";
import { GenerationControls } from "./generation-controls.tsx";
import { PromptBox } from "./prompt-box.tsx";
import { PromptEditorDialog } from "./prompt-editor-dialog.tsx";
import { ReferencesStrip } from "./references-strip.tsx";
import { RunButton } from "./run-button.tsx";
import { usePromptText } from "./use-prompt-text.ts";
import { useRevealedPanel } from "./use-revealed-panel.ts";
import { useIsRunning } from "./use-running.ts";

function useMentionReferences(node: CanvasNode, mode: GenerationMode, config: AiConfig) {
  const { board } = useCanvas();
  const { language } = useTranslation();
  const read = ({ nodes, connections }: CanvasState) => mentionReferences({ node, mode, config, nodes, connections });
  // The references are read here just to learn which nodes they name. A node the board no longer
  // has yields an empty list, which flatMap drops, so no undefined gets in.
  const nodes = usePickedNodes((state) => read(state).flatMap(({ nodeId }) => board.node(nodeId) ?? []));
  // biome-ignore lint/correctness/useExhaustiveDependencies: the nodes tell when to read anew; labels are words.
  return useMemo(() => read(board.getState()), [nodes, mode, config, language]);
}

/**
 * A node that is not being edited gets the words of its mode. An edited one is told apart only as
 * text or not, so whatever is not text gets the image words.
 */
function placeholderOf(node: CanvasNode): MessageKey {
  if (!isEditing(node)) return `canvas.promptPanel.${generationModeOf(node.type)}`;
  return node.type === "text" ? "canvas.promptPanel.editText" : "canvas.promptPanel.editImage";
}

export const PANEL =
  "relative flex flex-col gap-3 rounded-[20px] border border-(--canvas-border) bg-popover p-3.5 dark:bg-(--node-panel) text-(--canvas-text) text-sm shadow-overlay";

/** The panel below a node: what to make, from what, with which model. */
export function PromptPanel({ node }: { node: CanvasNode }) {
  const { t } = useTranslation();
  const canvas = useCanvas();
  // Null means that the large editor was never opened, which the focus of the small box must tell
  // from "closed".
  const [editor, setEditor] = useState<"open" | "closed" | null>(null);
  const general = useLocalAiConfig();
  const assetCandidates = useLibraryAssetCandidates();
  const isRunning = useIsRunning(node.id);
  const panel = useRevealedPanel(node.id);

  const mode = generationModeOf(node.type);
  const config = useNodeSettings(general, node, mode);
  const references = useMentionReferences(node, mode, config);
  const [prompt, writePrompt] = usePromptText({ node, mode, config }, references);
  // Only video settings can name a workflow, and one without a prompt field leaves the text
  // unused. A prompt of blanks trims to "" and so blocks an image run, but not such a workflow.
  const workflow = mode === "video" ? resolveAutodlWorkflow(config) : undefined;
  const isPromptUsed = !workflow || Boolean(workflow.prompt);
  const canGenerate = !isPromptUsed || prompt.trim() !== "";

  const run = async () => {
    // The disabled button does not cover Enter in the box, which calls run directly.
    if (!canGenerate || isRunning) return;
    const host = canvasHost(canvas.canvasId);
    // Comes before the question below, so the user is not asked about a run that has to wait
    // anyway.
    if (waitsForFrame(host.getNodes(), node)) {
      host.notify("warning", t("canvas.scriptCompose.waitStoryboard"));
      return;
    }
    // The answer may take a while, and another run may have begun meanwhile. isRunning is still
    // the value of the render that made this function, so the canvas is asked for the present
    // state.
    if (!(await wantsAnew(node)) || canvas.aborts.isRunning(node.id)) return;
    // The generation is not awaited, so run ends once it has been started. The prompt is the one
    // of the render in which run was called, even if the text has changed during the question.
    void generateFromNode(host, node.id, mode, prompt.trim(), {
      cover: panelArea(canvas, node.id),
      onPlaced: (resultId) => revealResult(canvas, node.id, resultId),
    });
  };
  // Strip and box props are shared by the panel and the large editor, so both work on the same
  // text, references and caret. onSubmit is left out of them and given to the small box alone.
  const strip = { nodeId: node.id, mode, config, caret: panel.caret };
  const box = {
    value: prompt,
    references,
    assetCandidates,
    placeholder: t(placeholderOf(node)),
    onChange: writePrompt,
    caret: panel.caret,
  };

  return (
    <section data-canvas-no-zoom className={PANEL}>
      <IconButton
        icon={Maximize2}
        label={t("canvas.promptPanel.expandEditor")}
        className="absolute top-3 right-3 z-1 text-(--canvas-muted)"
        onClick={() => setEditor("open")}
      />
      <ReferencesStrip {...strip} />
      {!isPromptUsed && <p className="text-(--canvas-muted) text-xs">{t("autodlGeneration.promptUnused")}</p>}
      <PromptBox
        {...box}
        onSubmit={run}
        // Whoever closes the large editor goes on in the small one.
        autoFocus={editor === null ? panel.isFresh : editor === "closed"}
        onClick={panel.show}
        className="h-40 pr-8 leading-6"
      />
      <RequestPreview node={node} mode={mode} config={config} prompt={prompt} />
      <div className="flex items-center gap-2">
        <GenerationControls
          node={node}
          mode={mode}
          config={config}
          placement="topLeft"
          // What it will be sent may take room above the buttons, which stay in reach.
          onModelChange={panel.show}
        />
        <span className="flex-1" />
        <RunButton
          isRunning={isRunning}
          disabled={!canGenerate}
          onGenerate={run}
          onStop={() => void askToStopGeneration(canvas, node.id)}
        />
      </div>
      {editor === "open" && (
        <PromptEditorDialog strip={strip} onClose={() => setEditor("closed")}>
          <PromptBox
            {...box}
            autoFocus
            className="h-[52vh] min-h-80 rounded-xl border border-border p-3 text-[15px] leading-7"
          />
        </PromptEditorDialog>
      )}
    </section>
  );
}
