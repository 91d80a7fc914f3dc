/*
 * Draws the two menus that create nodes at a point of the canvas: one for a free spot, one for the
 * loose end of a connection. Each is shown as long as its own field in the board state is set, and
 * closing means clearing that field. Both share a frame that turns the world point into a page
 * point and follows the camera. The point that places the menu is also the one passed on for the
 * new node.
 */
import { X } from "lucide-react";
import { type ReactNode, useSyncExternalStore } from "react";
import { listNodeTypeDefinitions, useNodeTypeRegistryVersion } from "../../../project/model/node-registry.ts";
import type { Point } from "../../../types/canvas.ts";
import { DropdownMenuItem } from "../../../ui/controls/dropdown-menu.tsx";
import { IconButton } from "../../../ui/controls/icon-button.tsx";
import { type MessageKey, useTranslation } from "../../../ui/i18n/runtime.ts";
import { addConnectedNode, addNode } from "../../open/actions/add-node.ts";
import { useCanvas, useCanvasState } from "../../open/canvas-context.ts";
import { closeConnectionMenu } from "../../open/gestures/connection-drag.ts";
import { NodeTypeIcon } from "../../surface/node-type-icon.tsx";
import { PointMenu } from "./point-menu.tsx";

interface CreateMenuProps {
  /** Where in the world the menu belongs: it moves with the canvas. */
  at: Point;
  heading: string;
  onClose: () => void;
  children: ReactNode;
}

/**
 * The rest props carry data-connection-create-menu on to the menu's content element.
 * CreateMenuProps doesn't name it, as TypeScript accepts any hyphenated attribute in JSX.
 */
function CreateMenu({ at, heading, onClose, children, ...props }: CreateMenuProps) {
  const { t } = useTranslation();
  const { camera } = useCanvas();
  // The value isn't used: the subscription is there to draw the menu again when the camera
  // changes, so that toClient gives a new place. Without it the menu would stand still while the
  // canvas moves below it.
  useSyncExternalStore(camera.subscribe, camera.get);
  return (
    <PointMenu
      at={camera.toClient(at)}
      label={heading}
      className="max-h-[min(70vh,var(--radix-dropdown-menu-content-available-height))] w-75 p-1.5"
      onClose={onClose}
      {...props}
    >
      <div className="flex items-center justify-between py-1 pr-1 pl-2 text-muted-foreground text-xs">
        {heading}
        <IconButton icon={X} label={t("canvas.createMenu.close")} size="sm" tabIndex={-1} onClick={onClose} />
      </div>
      {children}
    </PointMenu>
  );
}

interface CreateItemProps {
  type: string;
  title: string;
  description?: string;
  onSelect: () => void;
}
const CreateItem = ({ type, title, description, onSelect }: CreateItemProps) => (
  <DropdownMenuItem className="gap-3 px-2 py-1.5" onSelect={onSelect}>
    <span className="flex size-9 shrink-0 items-center justify-center rounded-[10px] bg-item-hover">
      <NodeTypeIcon type={type} />
    </span>
    <span className="min-w-0">
      <span className="block truncate font-medium text-sm">{title}</span>
      {description && <span className="block truncate text-muted-foreground text-xs">{description}</span>}
    </span>
  </DropdownMenuItem>
);

/** What a double click on the canvas offers. */
export function NodeCreateMenu() {
  const { t } = useTranslation();
  const canvas = useCanvas();
  const at = useCanvasState((state) => state.createMenuPosition);
  // listNodeTypeDefinitions is a plain call that React can't follow, so a change of the version is
  // what brings a changed list into an open menu. Like the other hooks it must stand before the
  // early return, since React needs the same hooks in the same order at each drawing.
  useNodeTypeRegistryVersion((state) => state.version);
  if (!at) return null;
  const close = () => canvas.board.set({ createMenuPosition: null });
  return (
    <CreateMenu at={at} heading={t("canvas.createMenu.select")} onClose={close}>
      {listNodeTypeDefinitions()
        // A file node comes from a file.
        .filter(({ type, showInCreateMenu }) => type !== "file" && showInCreateMenu !== false)
        .map(({ type, title, description }) => (
          <CreateItem
            key={type}
            type={type}
            title={title}
            description={description}
            onSelect={() => addNode(canvas, type, at)}
          />
        ))}
    </CreateMenu>
  );
}

/**
 * A fixed list, apart from the registry that feeds the other menu: a type registered there doesn't
 * turn up here by itself. Titles are message keys, translated at drawing time.
 */
const CONNECTED: readonly { type: string; title: MessageKey; description?: MessageKey }[] = [
  { type: "text", title: "canvas.createMenu.text", description: "canvas.createMenu.textDescription" },
  { type: "image", title: "canvas.createMenu.image" },
  { type: "video", title: "canvas.createMenu.video" },
  { type: "audio", title: "canvas.createMenu.audio" },
  { type: "config", title: "canvas.createMenu.config", description: "canvas.createMenu.configDescription" },
];

/** What a connection that ended on empty canvas can lead to. */
export function ConnectionCreateMenu() {
  const { t } = useTranslation();
  const canvas = useCanvas();
  const menu = useCanvasState((state) => state.connectionMenu);
  if (!menu) return null;
  return (
    <CreateMenu
      at={menu.position}
      heading={t("canvas.createMenu.fromNode")}
      onClose={() => closeConnectionMenu(canvas.board)}
      data-connection-create-menu
    >
      {CONNECTED.map(({ type, title, description }) => (
        <CreateItem
          key={type}
          type={type}
          title={t(title)}
          description={description && t(description)}
          onSelect={() => addConnectedNode(canvas, type, menu.position, menu.handle)}
        />
      ))}
    </CreateMenu>
  );
}
