/*
 * Draws one row of the elements list: thumbnail, title, summary and a dot for the status, with a
 * button to fold a group or preview an image. It keeps no state; whether it is marked, folded or
 * in picking mode comes in as props, and presses go back through callbacks. Title and summary are
 * worked out from the node by list-elements.
 */
import { Check, ChevronRight, Expand } from "lucide-react";
import type { CanvasNode, NodeStatus } from "../../../types/canvas.ts";
import { cn } from "../../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../../ui/controls/focus.ts";
import { IconButton } from "../../../ui/controls/icon-button.tsx";
import { type MessageKey, useTranslation } from "../../../ui/i18n/runtime.ts";
import { Cover } from "../../surface/cover.tsx";
import { NodeTypeIcon } from "../../surface/node-type-icon.tsx";
import { type ElementRow, elementSummary, elementTitle } from "./list-elements.ts";

/**
 * In pixels. The list reckons positions from this number and the row sets it as its own height, so
 * content must not make a row taller.
 */
export const ROW_HEIGHT = 52;

/**
 * Idle is left out of the type, since it has no dot. A status added to NodeStatus must get a
 * colour and a label here before this compiles.
 */
const STATUS: Readonly<Record<Exclude<NodeStatus, "idle">, { colour: string; label: MessageKey }>> = {
  success: { colour: "#22c55e", label: "canvas.node.statusReady" },
  loading: { colour: "#f59e0b", label: "canvas.node.generating" },
  error: { colour: "#ef4444", label: "canvas.node.failed" },
};

function StatusDot({ status }: { status: NodeStatus | undefined }) {
  const { t } = useTranslation();
  // A node without a status is treated like an idle one.
  const look = status && status !== "idle" ? STATUS[status] : undefined;
  if (!look) return null;
  const label = t(look.label);
  return (
    <span
      role="img"
      aria-label={label}
      title={label}
      className="mr-1 size-1.5 shrink-0 rounded-full"
      style={{ background: look.colour }}
    />
  );
}

/**
 * Only an image with content gets a cover; an empty image or another type shows its type icon,
 * which also serves as the cover's fallback.
 */
function Thumbnail({ type, metadata }: CanvasNode) {
  const { content, assetRef, storageKey } = metadata;
  // A direct reference wins over a storage key, which is otherwise wrapped as one for IndexedDB.
  const ref = assetRef ?? (storageKey ? { backend: "indexeddb" as const, storageKey } : undefined);
  return (
    <span className="flex size-10 shrink-0 items-center justify-center overflow-hidden rounded-lg bg-item-hover text-(--canvas-muted)">
      {type === "image" && content ? (
        <Cover medium={{ kind: "image", assetRef: ref, url: content }} fallback={<NodeTypeIcon type={type} />} />
      ) : (
        <NodeTypeIcon type={type} />
      )}
    </span>
  );
}

/** The row itself is what is pressed. */
const CheckMark = ({ isOn }: { isOn: boolean }) => (
  <span
    className={cn(
      "flex size-4 shrink-0 items-center justify-center rounded-[5px] border border-muted-foreground/70",
      isOn && "border-primary bg-primary text-primary-foreground",
    )}
  >
    {isOn && <Check className="size-3" strokeWidth={3} aria-hidden />}
  </span>
);

interface ElementRowProps extends ElementRow {
  /**
   * Decides how the mark is told to assistive technology: as a pressed button while picking,
   * otherwise as the current item.
   */
  isPicking: boolean;
  /**
   * Picked while picking, otherwise selected on the canvas.
   */
  isMarked: boolean;
  onPress: () => void;
  /**
   * Reached only from rows that have a fold state, that is, groups with matching members.
   */
  onFold: () => void;
  onPreview: () => void;
}

/** One node of the canvas: a press goes there, or picks it. */
export function ElementRowItem({ node, isMember, fold, isPicking, isMarked, ...on }: ElementRowProps) {
  const { t } = useTranslation();
  const title = elementTitle(node);
  const summary = elementSummary(node);
  // Preview and fold buttons sit at the same place on the right. They don't collide, because
  // listElements gives a fold state to groups alone and a preview needs an image.
  const canPreview = !isPicking && node.type === "image" && Boolean(node.metadata.content);
  // The fold and preview buttons stand beside the main button and not in it, since buttons can't
  // be nested; pressing them therefore doesn't also press the row. For groups with a fold, an
  // empty span inside the main button keeps the status dot clear of the chevron.
  return (
    <li
      style={{ height: ROW_HEIGHT }}
      className={cn("group relative flex items-center", isMember && "pl-5")}
      aria-current={isMarked || undefined}
    >
      <button
        type="button"
        title={isPicking ? undefined : t("canvas.sidePanel.focusNode")}
        aria-pressed={isPicking ? isMarked : undefined}
        onClick={on.onPress}
        className={cn(
          "flex h-12 min-w-0 flex-1 items-center gap-2.5 rounded-lg px-1.5 text-left transition-colors hover:bg-(--canvas-hover)",
          isMarked && "bg-(--canvas-active)",
          FOCUS_RING,
        )}
      >
        {isPicking && <CheckMark isOn={isMarked} />}
        <Thumbnail {...node} />
        <span className="min-w-0 flex-1">
          <span className="block truncate font-medium text-[13px] leading-5">{title}</span>
          {summary && <span className="block truncate text-(--canvas-muted) text-xs leading-4">{summary}</span>}
        </span>
        <StatusDot status={node.metadata.status} />
        {fold && <span className="w-6 shrink-0" />}
      </button>
      {fold && (
        <IconButton
          icon={ChevronRight}
          size="sm"
          label={title}
          aria-expanded={fold === "open"}
          className="absolute right-1.5 text-(--canvas-muted) [&>svg]:transition-transform aria-expanded:[&>svg]:rotate-90"
          onClick={on.onFold}
        />
      )}
      {canPreview && (
        <IconButton
          icon={Expand}
          size="sm"
          label={t("canvas.sidePanel.preview")}
          className="absolute right-1.5 bg-card opacity-0 focus-visible:opacity-100 group-hover:opacity-100"
          onClick={on.onPreview}
        />
      )}
    </li>
  );
}
