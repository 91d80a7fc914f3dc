import type { CanvasNode } from "../../types/canvas.ts";
import type { CanvasDocument } from "../page/canvas-document.ts";

/**
 * Nodes too small to be read: one element each, made and moved without React, so that thousands fit into a view.
 * They carry `data-node-id` like any frame and can be pressed, dragged and selected.
 */
export function createFarLayer(document: CanvasDocument, adopt: (id: string, element: HTMLElement) => void) {
  const elements = new Map<string, HTMLElement>();
  let host: HTMLElement | null = null;

  const paint = (node: CanvasNode, element: HTMLElement) => {
    element.style.setProperty("--far-fill", node.metadata.content ? "var(--node-faint)" : "");
  };
  const make = (id: string): HTMLElement | null => {
    const node = document.node(id);
    if (!node || !host) return null;
    const element = host.ownerDocument.createElement("div");
    element.className = "canvas-node";
    element.dataset.nodeId = id;
    paint(node, element);
    adopt(id, element);
    elements.set(id, element);
    return element;
  };
  const drop = (id: string) => {
    elements.get(id)?.remove();
    elements.delete(id);
  };

  return {
    element: (id: string) => elements.get(id),
    drop,
    add(id: string) {
      const element = make(id);
      if (element) host?.append(element);
    },
    refresh(id: string) {
      const [node, element] = [document.node(id), elements.get(id)];
      if (node && element) paint(node, element);
    },
    /** Shows a simple face for every node near the view that has no whole frame. */
    show(near: ReadonlySet<string>, hasFrame: (id: string) => boolean) {
      if (!host) return;
      for (const id of elements.keys()) if (!near.has(id)) drop(id);
      const groups: HTMLElement[] = [];
      const others: HTMLElement[] = [];
      for (const id of near) {
        if (elements.has(id) || hasFrame(id)) continue;
        const element = make(id);
        if (element) (element.dataset.nodeType === "group" ? groups : others).push(element);
      }
      host.prepend(...groups);
      host.append(...others);
    },
    mount(element: HTMLElement) {
      host = element;
      return () => {
        for (const one of elements.values()) one.remove();
        elements.clear();
        host = null;
      };
    },
  };
}
