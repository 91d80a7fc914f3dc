/*
 * Builds the toolbar buttons that a node's type contributes. It looks up the type's definition,
 * makes a context for the node and asks the definition for its items. Where the type wants it, a
 * button that switches the node's interactive flag goes in front of them.
 */
import { Move, Pointer } from "lucide-react";
import { createElement } from "react";
import type { NodeToolbarItem } from "../../../project/model/node-context.ts";
import { getNodeTypeDefinition } from "../../../project/model/node-registry.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import { translate } from "../../../ui/i18n/runtime.ts";
import type { OpenCanvas } from "../../open/open-canvas.ts";
import { createNodeContext } from "../node-context.ts";

/** What the node's type adds to the toolbar, after the switch between moving the node and working in it. */
export function extensionItems(canvas: OpenCanvas, face: CanvasNode): NodeToolbarItem[] {
  const definition = getNodeTypeDefinition(face.type);
  // A type that isn't registered adds nothing.
  if (!definition) return [];
  const ctx = createNodeContext(canvas, face);
  const { node } = ctx;
  const items = definition.toolbar?.(ctx) ?? [];
  // The switch is left out when the type doesn't ask for it, when the node has no content to work
  // in, or when the type forces interaction for this node.
  if (!definition.interactionToggle || !node.metadata.content || definition.forceInteractive?.(node)) return items;
  // A flag that was never set counts as off.
  const active = node.metadata.interactive === true;
  const toggle: NodeToolbarItem = {
    id: "node-interaction-toggle",
    title: translate(active ? "canvas.plugins.interactiveTitle" : "canvas.plugins.movableTitle"),
    label: translate(active ? "canvas.plugins.move" : "canvas.plugins.interact"),
    icon: createElement(active ? Move : Pointer, { className: "size-4", "aria-hidden": true }),
    active,
    // Writes the opposite of the state the button was built with.
    onClick: () => ctx.updateMetadata({ interactive: !active }),
  };
  return [toggle, ...items];
}
