/*
 * Shows a row of tiles for what feeds a node, ending in a button that starts the choice of more.
 * The ids come from the canvas state as a flat list of pairs, the source before the node to show,
 * and the render loop reads the pairs back. Picture counts come separately from the upstream
 * inputs and are joined to the tiles by node id. Taking out a tile disconnects the source of its
 * pair, which for a member of a group is the group.
 */
import { Plus } from "lucide-react";
import type { RefObject } from "react";
import { useShallow } from "zustand/react/shallow";
import { directReferenceNodes, groupReferenceMembers } from "../../project/graph/references.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { GenerationMode } from "../../types/canvas.ts";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { Tooltip } from "../../ui/controls/tooltip.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { needsStrictReferences } from "../generation/node-request.ts";
import { flattenInputs } from "../generation/upstream-inputs.ts";
import { useUpstreamInputs } from "../generation/use-inputs.ts";
import type { CanvasState } from "../open/board.ts";
import { useCanvas, useCanvasState } from "../open/canvas-context.ts";
import { disconnectReference } from "../open/gestures/connection-drag.ts";
import { startReferenceSelection } from "../open/gestures/reference-selection.ts";
import { ReferenceThumb } from "./reference-thumb.tsx";

/** The connected nodes and the members of connected groups, each after the node that it comes through. */
const sourcesAndNodes = ({ nodes, connections }: CanvasState, nodeId: string): string[] =>
  directReferenceNodes(nodeId, nodes, connections, { strictReferences: true }).flatMap((source) =>
    source.type === "group"
      ? groupReferenceMembers(source.id, nodes).flatMap((member) => [source.id, member.id])
      : [source.id, source.id],
  );

export interface ReferencesStripProps {
  /**
   * The node that receives the references, not one of those shown.
   */
  nodeId: string;
  /** What is made of them, and by which settings. */
  mode: GenerationMode;
  config: AiConfig;
  /** Where the user is in the prompt, and will be again. */
  caret: RefObject<number | null>;
  /** Told before the canvas asks for references. */
  onSelect?: () => void;
}

/** What is connected to a node, and the way to connect more. */
export function ReferencesStrip({ nodeId, mode, config, caret, onSelect }: ReferencesStripProps) {
  const { t } = useTranslation();
  const { board } = useCanvas();
  // The list is flat because useShallow compares entry by entry: strings stay equal, while nested
  // pairs would be new arrays at each selection. A node "a" and a group "g" with the members "b"
  // and "c" give a, a, g, b, g, c. A group without members adds nothing.
  const ids = useCanvasState(useShallow((state) => sourcesAndNodes(state, nodeId)));
  // Strictness depends on settings and mode here, while the ids are always gathered strictly. The
  // two lists needn't match, so they are joined by id and not by position.
  const inputs = useUpstreamInputs(nodeId, { strictReferences: needsStrictReferences(config, mode), mode });
  // Inputs other than images count as 0. A node with three images gets 3, which the tile shows; a
  // count of 1 stays unmarked there.
  const pictures = new Map(
    flattenInputs(inputs).map((input) => [input.nodeId, input.type === "image" ? input.images.length : 0]),
  );
  return (
    <section aria-label={t("canvas.references.title")} className="flex min-w-0 flex-col gap-1.5">
      <h3 className="text-(--canvas-muted) text-xs">{t("canvas.references.title")}</h3>
      <div className="-m-1 flex min-h-14 items-center gap-2 overflow-x-auto p-1">
        {ids.map((id, index) => {
          // Undefined at index 0, which holds a source and draws nothing.
          const source = ids[index - 1];
          // Odd places hold the nodes to show. In g, b, g, c the tiles are b at 1 and c at 3, both
          // with the source g. The key needs both ids, since one node can be connected directly
          // and also come through a group.
          return index % 2 === 1 && source ? (
            <ReferenceThumb
              key={`${source} ${id}`}
              nodeId={id}
              pictures={pictures.get(id) ?? 0}
              onDisconnect={() => disconnectReference(board, source, nodeId)}
            />
          ) : null;
        })}
        <Tooltip text={t("canvas.references.select")}>
          <button
            type="button"
            aria-label={t("canvas.references.select")}
            className={cn(
              "flex size-12 shrink-0 items-center justify-center rounded-xl border border-(--canvas-border) border-dashed text-(--canvas-muted) transition-colors hover:bg-(--canvas-hover) hover:text-(--canvas-text)",
              FOCUS_RING,
            )}
            onClick={() => {
              onSelect?.();
              // The caret is read at the click, as a change of a ref causes no render that could
              // pass on a newer value.
              startReferenceSelection(board, nodeId, caret.current);
            }}
          >
            <Plus className="size-4" aria-hidden />
          </button>
        </Tooltip>
      </div>
    </section>
  );
}
