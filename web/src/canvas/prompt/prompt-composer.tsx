/*
 * Shows the editor for the composed prompt of a configuration node, with its references above and
 * a preview of the request below. The panel keeps no text of its own: an edit is written to the
 * node's metadata through the board and comes back with the node. Box and preview both read it by
 * promptOf, so they show the same prompt. No onSubmit is given to the box, so nothing is started
 * from here.
 */
import { X } from "lucide-react";
import { useLocalAiConfig } from "../../generation/config/ai-config-store.ts";
import { useLibraryAssetCandidates } from "../../generation/library/use-library-references.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { needsStrictReferences } from "../generation/node-request.ts";
import { promptOf } from "../generation/prompt-text.ts";
import { useUpstreamInputs } from "../generation/use-inputs.ts";
import { useNodeSettings } from "../node-settings/use-node-settings.ts";
import { changeMetadata } from "../open/actions/change-node.ts";
import { useCanvas } from "../open/canvas-context.ts";
import { RequestPreview } from "../settings/request-preview.tsx";
import { ComposedPromptBox } from "./prompt-box.tsx";
import { PANEL } from "./prompt-panel.tsx";
import { ReferencesStrip } from "./references-strip.tsx";
import { useRevealedPanel } from "./use-revealed-panel.ts";

/** The panel below a configuration node, in which its prompt is composed of what is connected. */
export function PromptComposer({ node }: { node: CanvasNode }) {
  const { t } = useTranslation();
  const { board } = useCanvas();
  const general = useLocalAiConfig();
  // The order matters: the mode, "image" if the node has none, decides the settings, and both
  // decide how the connected inputs are read.
  const mode = node.metadata.generationMode ?? "image";
  const config = useNodeSettings(general, node, mode);
  const inputs = useUpstreamInputs(node.id, { strictReferences: needsStrictReferences(config, mode), mode });
  // Strip and box get the same caret from here. The panel also tells whether the box takes the
  // focus at the start, and a click in the box calls its show.
  const panel = useRevealedPanel(node.id);
  const assetCandidates = useLibraryAssetCandidates();
  return (
    <section data-canvas-no-zoom className={PANEL}>
      <header className="flex items-baseline gap-2 pr-8">
        <h2 className="shrink-0 font-medium">{t("canvas.composer.title")}</h2>
        <p className="truncate text-(--canvas-muted) text-xs" title={t("canvas.composer.description")}>
          {t("canvas.composer.description")}
        </p>
      </header>
      <IconButton
        icon={X}
        label={t("common.close")}
        className="absolute top-3 right-3 text-(--canvas-muted)"
        onClick={() => board.set({ dialogNodeId: null })}
      />
      <ReferencesStrip nodeId={node.id} mode={mode} config={config} caret={panel.caret} />
      <ComposedPromptBox
        value={promptOf(node.metadata)}
        onChange={(composerContent) => changeMetadata(board, node.id, { composerContent }, "prompt")}
        inputs={inputs}
        assetCandidates={assetCandidates}
        autoFocus={panel.isFresh}
        caret={panel.caret}
        onClick={panel.show}
        placeholder={t("canvas.composer.placeholder")}
        className="max-h-72 min-h-28 leading-6"
      />
      <RequestPreview node={node} mode={mode} config={config} prompt={promptOf(node.metadata)} />
    </section>
  );
}
