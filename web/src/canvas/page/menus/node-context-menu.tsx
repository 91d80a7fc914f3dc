import { Clapperboard, CopyPlus, Download, Eye, Film, type LucideIcon, Trash2 } from "lucide-react";
import { useTranslation } from "../../../app/i18n/runtime.ts";
import { DropdownMenuItem, DropdownMenuLabel, DropdownMenuSeparator } from "../../../app/ui/dropdown-menu.tsx";
import type { CanvasNode } from "../../../types/canvas.ts";
import { nodeFeatures } from "../../nodes/features.ts";
import { captureFrameNode } from "../actions/capture-frame.ts";
import { downloadNode } from "../actions/download.ts";
import { duplicateNode } from "../actions/duplicate-node.ts";
import type { FrameChoice } from "../actions/video-frame.ts";
import { useCanvas, useCanvasState } from "../canvas-context.ts";
import { currentCanvas } from "../canvas-session.ts";
import { deleteConnection } from "../interaction/connection-drag.ts";
import { deleteNodes } from "../interaction/delete-nodes.ts";
import { PointMenu } from "./point-menu.tsx";

interface EntryProps {
  icon: LucideIcon;
  label: string;
  danger?: boolean;
  onSelect: () => void;
}
const Entry = ({ icon: Icon, label, danger, onSelect }: EntryProps) => (
  <DropdownMenuItem variant={danger ? "destructive" : "default"} onSelect={onSelect}>
    <Icon aria-hidden />
    {label}
  </DropdownMenuItem>
);

function FrameEntries({ nodeId }: { nodeId: string }) {
  const { t } = useTranslation();
  const canvas = useCanvas();
  const capture = (which: FrameChoice) => () => void captureFrameNode(canvas, nodeId, which);
  return (
    <>
      <Entry icon={Film} label={t("canvas.videoFrames.first")} onSelect={capture("first")} />
      <Entry icon={Film} label={t("canvas.videoFrames.last")} onSelect={capture("last")} />
      <Entry icon={Film} label={t("canvas.videoFrames.current")} onSelect={capture("current")} />
      <DropdownMenuSeparator />
    </>
  );
}

function NodeEntries({ node }: { node: CanvasNode }) {
  const { t } = useTranslation();
  const canvas = useCanvas();
  const { id, type, metadata } = node;
  const view = () => canvas.document.set({ editor: { kind: "preview", nodeId: id } });
  return (
    <>
      {type === "video" && metadata.content && <FrameEntries nodeId={id} />}
      {type === "image" && metadata.content && (
        <>
          <Entry icon={Eye} label={t("canvas.imageTools.view")} onSelect={view} />
          <Entry icon={Download} label={t("common.download")} onSelect={() => void downloadNode(node)} />
        </>
      )}
      <Entry icon={CopyPlus} label={t("canvas.controls.duplicate")} onSelect={() => duplicateNode(canvas, id)} />
      <DropdownMenuSeparator />
    </>
  );
}

/** Starts the films of a group together. */
function GroupEntries({ groupId }: { groupId: string }) {
  const { t } = useTranslation();
  const { document } = useCanvas();
  const { planGroupBatch, startGroupBatch } = nodeFeatures();
  if (!planGroupBatch || !startGroupBatch) return null;
  const members = document.getState().nodes.filter(({ metadata }) => metadata.groupId === groupId);
  const { start, skipped } = planGroupBatch(members);
  const pending = `${start.length} ${t("canvas.groupBatch.pending")}`;
  const done = `${skipped} ${t("canvas.groupBatch.doneLabel")}`;
  const generate = () => {
    const session = currentCanvas();
    if (session) void startGroupBatch(session.host, groupId);
  };
  return (
    <>
      {start.length > 0 ? (
        <Entry
          icon={Clapperboard}
          label={`${t("canvas.groupBatch.generate")}（${pending} · ${done}）`}
          onSelect={generate}
        />
      ) : (
        <DropdownMenuLabel>{t("canvas.groupBatch.none")}</DropdownMenuLabel>
      )}
      <DropdownMenuSeparator />
    </>
  );
}

/** The menu of the node, group or connection that was clicked with the right button. */
export function NodeContextMenu() {
  const { t } = useTranslation();
  const canvas = useCanvas();
  const { document } = canvas;
  const menu = useCanvasState((state) => state.contextMenu);
  if (!menu) return null;
  const node = menu.type === "node" ? document.node(menu.nodeId) : undefined;
  const remove = () =>
    menu.type === "connection" ? deleteConnection(document, menu.connectionId) : deleteNodes(canvas, [menu.nodeId]);
  return (
    <PointMenu
      key={`${menu.x},${menu.y}`}
      at={menu}
      label={node?.title || t("canvas.openMenu")}
      className="w-auto min-w-44"
      onClose={() => document.getState().contextMenu === menu && document.set({ contextMenu: null })}
    >
      {node && <NodeEntries node={node} />}
      {menu.type === "group" && <GroupEntries groupId={menu.nodeId} />}
      <Entry icon={Trash2} label={t("canvas.controls.delete")} danger onSelect={remove} />
    </PointMenu>
  );
}
