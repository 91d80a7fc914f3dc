/*
 * Shows what can be done with the thing that was clicked, at the page point kept in the board
 * state as contextMenu. The type of that record decides the entries: a node gets those for its
 * kind of media, a group gets its batch, and deletion is offered for nodes, groups and connections
 * alike. The menu goes when the field is cleared, which a choice, a dismissal or a movement of the
 * camera brings about.
 */
import { Clapperboard, CopyPlus, Download, Eye, Film, type LucideIcon, Trash2 } from "lucide-react";
import { useEffect } from "react";
import type { CanvasNode } from "../../../types/canvas.ts";
import { DropdownMenuItem, DropdownMenuLabel, DropdownMenuSeparator } from "../../../ui/controls/dropdown-menu.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { planGroupBatch, startGroupBatch } from "../../generation/group-batch.ts";
import { captureFrameNode } from "../../open/actions/capture-frame.ts";
import { downloadNode } from "../../open/actions/download.ts";
import { duplicateNode } from "../../open/actions/duplicate-node.ts";
import type { FrameChoice } from "../../open/actions/video-frame.ts";
import { useCanvas, useCanvasState } from "../../open/canvas-context.ts";
import { canvasHost } from "../../open/canvas-host.ts";
import { deleteConnection } from "../../open/gestures/connection-drag.ts";
import { deleteNodes } from "../../open/gestures/delete-nodes.ts";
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
  // Works in two steps: capture("first") only returns the handler, and the frame is taken when the
  // entry is chosen. Nothing waits for the promise.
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
  const view = () => canvas.board.set({ editor: { kind: "preview", nodeId: id } });
  // An image or video without content has nothing to view, download or take a frame from, so it is
  // left with the entries that suit any node.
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
  const { board, canvasId } = useCanvas();
  const members = board.getState().nodes.filter(({ metadata }) => metadata.groupId === groupId);
  // The plan serves only the label and the choice between entry and note; the batch itself is
  // started with the group's id. With three members to start and two skipped, the label counts 3
  // pending and 2 done. With none to start, a plain label takes the place of the entry.
  const { start, skipped } = planGroupBatch(members);
  const pending = `${start.length} ${t("canvas.groupBatch.pending")}`;
  const done = `${skipped} ${t("canvas.groupBatch.doneLabel")}`;
  return (
    <>
      {start.length > 0 ? (
        <Entry
          icon={Clapperboard}
          label={`${t("canvas.groupBatch.generate")}（${pending} · ${done}）`}
          onSelect={() => void startGroupBatch(canvasHost(canvasId), groupId)}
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
  const { board, camera } = canvas;
  const menu = useCanvasState((state) => state.contextMenu);
  // The menu stands at a page point and can't follow the canvas as the create menus do, so it
  // closes once the view moves. What subscribe returns serves as the cleanup, which ends the
  // listening when the menu closes or another takes its place.
  useEffect(() => {
    if (!menu) return;
    // What moved the view until now is no reason to close it.
    camera.flush();
    return camera.subscribe(() => board.set({ contextMenu: null }));
  }, [menu, board, camera]);
  if (!menu) return null;
  // Stays undefined for groups and connections, which then get the general label and no node
  // entries.
  const node = menu.type === "node" ? board.node(menu.nodeId) : undefined;
  const remove = () =>
    menu.type === "connection" ? deleteConnection(board, menu.connectionId) : deleteNodes(canvas, [menu.nodeId]);
  // The key makes a right click at another point, say from 100,80 to 300,200, mount a new menu
  // there instead of reusing the old one. The old one may still report its closing, so onClose
  // compares records and clears the field only if it still holds its own.
  return (
    <PointMenu
      key={`${menu.x},${menu.y}`}
      at={menu}
      label={node?.title || t("canvas.openMenu")}
      className="w-auto min-w-44"
      onClose={() => board.getState().contextMenu === menu && board.set({ contextMenu: null })}
    >
      {node && <NodeEntries node={node} />}
      {menu.type === "group" && <GroupEntries groupId={menu.nodeId} />}
      <Entry icon={Trash2} label={t("canvas.controls.delete")} danger onSelect={remove} />
    </PointMenu>
  );
}
