/*
 * Lists the nodes of the open canvas with search, a type filter and foldable groups, and lets the
 * user pick some to export. Nodes and selection come from the canvas state, while filter, folds
 * and picks are local to the list. These go through listElements, whose rows are drawn by
 * RowWindow and whose matches feed the count and "select all". While picking, a press on a row
 * toggles its pick; otherwise it goes to the node.
 */
import { Layers } from "lucide-react";
import { useDeferredValue, useMemo, useState } from "react";
import { Button } from "../../../ui/controls/button.tsx";
import { EmptyState } from "../../../ui/controls/empty-state.tsx";
import { OptionSelect } from "../../../ui/controls/select.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { focusNode } from "../../open/actions/focus-node.ts";
import { useCanvas, useCanvasState } from "../../open/canvas-context.ts";
import { exportNodes } from "../export-notices.ts";
import { SearchField } from "../search-field.tsx";
import { ElementRowItem, ROW_HEIGHT } from "./element-row.tsx";
import { listElements, TYPE_FILTERS, type TypeFilter } from "./list-elements.ts";
import { RowWindow } from "./row-window.tsx";
import { useListedNodes } from "./use-listed-nodes.ts";

type Ids = ReadonlySet<string>;
/**
 * Shared as the starting value of folds and picks, so it must never be changed in place.
 */
const NONE: Ids = new Set();
/**
 * Gives a new set each time, because React skips an update when it gets the same object. From {a,
 * b}, toggling b gives {a} and toggling c gives {a, b, c}.
 */
const toggled = (ids: Ids, id: string): Ids =>
  ids.has(id) ? new Set([...ids].filter((one) => one !== id)) : new Set([...ids, id]);

/** Every node of the canvas, to be found, looked at and taken away as files. */
export function CanvasElementsList() {
  const { t } = useTranslation();
  const canvas = useCanvas();
  const nodes = useListedNodes();
  // Marks the rows as long as nothing is being picked; the picks take over after that.
  const selected = useCanvasState((state) => state.selectedNodeIds);
  const [type, setType] = useState<TypeFilter>("all");
  const [query, setQuery] = useState("");
  const [folded, setFolded] = useState(NONE);
  /** The picked nodes, of which some may be deleted by now; null when nothing is being picked. */
  const [everPicked, setPicked] = useState<Ids | null>(null);
  // Drops the ids whose nodes are gone: with a and b picked and b deleted, this is {a}, so the
  // count and the export button don't reckon with b. Null stays null, which differs from an empty
  // set: the empty set is truthy and means that picking has begun with nothing picked yet.
  const picked = useMemo(
    () => everPicked && new Set(nodes.flatMap(({ id }) => (everPicked.has(id) ? id : []))),
    [nodes, everPicked],
  );
  // The search field shows each key at once, while the list may follow a little later when there
  // are many nodes.
  const wanted = useDeferredValue(query);
  // The list is worked out again when one of its inputs changes, and not for a mere change of
  // selection or picks.
  const { rows, matching } = useMemo(
    () => listElements(nodes, { type, query: wanted, folded }),
    [nodes, type, wanted, folded],
  );
  return (
    <>
      <div className="flex flex-col gap-2 px-4 pt-3 pb-2">
        <div className="flex h-7 items-center gap-2">
          <h3 className="min-w-0 flex-1 truncate font-medium text-[13px]">
            {t("canvas.sidePanel.elements")}
            {matching.length > 0 && (
              <span className="ml-1.5 font-normal text-(--canvas-muted) tabular-nums">{matching.length}</span>
            )}
          </h3>
          <Button variant="ghost" size="sm" onClick={() => setPicked(picked ? null : NONE)}>
            {t(picked ? "common.cancel" : "canvas.sidePanel.select")}
          </Button>
          {!picked && (
            <OptionSelect
              size="sm"
              label={t("canvas.sidePanel.elements")}
              value={type}
              onChange={setType}
              options={TYPE_FILTERS.map((value) => ({
                value,
                label: t(value === "all" ? "common.all" : `canvas.sidePanel.filter.${value}`),
              }))}
            />
          )}
        </div>
        <SearchField label={t("canvas.sidePanel.searchNodes")} value={query} onChange={setQuery} />
      </div>
      {rows.length === 0 ? (
        <EmptyState icon={Layers} description={t("canvas.sidePanel.noNodes")} className="flex-1" />
      ) : (
        <RowWindow
          rows={rows}
          height={ROW_HEIGHT}
          label={t("canvas.sidePanel.elements")}
          className="min-h-0 flex-1 pr-0 pb-2 pl-2.5"
        >
          {(row) => {
            // The key is the node's id, so a row keeps its element while the window moves over the
            // list. Toggling starts from the cleaned picks, which also removes deleted ids from
            // the stored ones.
            const { id } = row.node;
            return (
              <ElementRowItem
                key={id}
                {...row}
                isPicking={picked !== null}
                isMarked={(picked ?? selected).has(id)}
                onPress={() => (picked ? setPicked(toggled(picked, id)) : focusNode(canvas, id))}
                onFold={() => setFolded(toggled(folded, id))}
                onPreview={() => canvas.board.set({ editor: { kind: "preview", nodeId: id } })}
              />
            );
          }}
        </RowWindow>
      )}
      {picked && <PickingFooter picked={picked} all={matching.map(({ id }) => id)} onPick={setPicked} />}
    </>
  );
}

interface PickingFooterProps {
  picked: Ids;
  /** The ids of everything that the filter shows. */
  all: readonly string[];
  /**
   * A set replaces the picks; null ends the picking.
   */
  onPick: (picked: Ids | null) => void;
}

/**
 * The bar below the list while picking. It holds no picks itself, only whether an export is
 * running.
 */
function PickingFooter({ picked, all, onPick }: PickingFooterProps) {
  const { t } = useTranslation();
  const { board } = useCanvas();
  const [isExporting, setExporting] = useState(false);
  // The length is checked because every() is true for an empty list, which would offer "clear"
  // where nothing is shown.
  const isAllPicked = all.length > 0 && all.every((id) => picked.has(id));
  const exportPicked = async () => {
    setExporting(true);
    // Nodes are read from the board at the moment of the press and go out in the board's order,
    // not in the order in which they were picked.
    const isDone = await exportNodes(board.getState().nodes.filter(({ id }) => picked.has(id)));
    setExporting(false);
    // Picking ends when the export reports success; otherwise the picks stay, so the user can try
    // again.
    if (isDone) onPick(null);
  };
  // The first button sets the picks to exactly what the filter shows. With a and b shown and c
  // picked before, it leaves {a, b}.
  return (
    <footer className="flex h-13 shrink-0 items-center gap-2 border-(--canvas-border) border-t px-3">
      <Button variant="ghost" size="sm" onClick={() => onPick(isAllPicked ? NONE : new Set(all))}>
        {t(isAllPicked ? "canvas.sidePanel.clearAll" : "workbench.selectAll")}
      </Button>
      <span className="min-w-0 flex-1 truncate text-(--canvas-muted) text-xs tabular-nums">
        {t("canvas.sidePanel.selected", { count: picked.size })}
      </span>
      <Button size="sm" disabled={picked.size === 0} loading={isExporting} onClick={() => void exportPicked()}>
        {t("canvas.exportSelected")}
      </Button>
    </footer>
  );
}
