import type { ComponentType } from "react";
import { create } from "zustand";
import type { CanvasNode } from "../../types/canvas.ts";
import type { CanvasEditor } from "./board.ts";

export interface EditorProps {
  node: CanvasNode;
  itemId?: string;
  onClose(): void;
}
type Editors = Partial<Record<CanvasEditor["kind"], ComponentType<EditorProps>>>;

/** The editors that rooms above the nodes bring with them. A tool is there when its editor is. */
export const useEditors = create<Editors>()(() => ({}));

/** Called once, when the page of the canvas is loaded. */
export const provideEditors = (editors: Editors): void => useEditors.setState(editors);
