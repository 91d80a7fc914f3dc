import { useEffect, useLayoutEffect, useRef, useState } from "react";
import type { CanvasNode } from "../../types/canvas.ts";
import type { ComposerReference } from "../graph/references.ts";
import { changeMetadata } from "../page/actions/change-node.ts";
import { useCanvas } from "../page/canvas-context.ts";
import { isEditing, promptOf, promptPatch, promptToSendAgain } from "./prompt-text.ts";
import { relabelMentions } from "./relabel-mentions.ts";

/** A picture was asked for before it took the first place among the references of its own node. */
function textToStartWith(node: CanvasNode, references: readonly ComposerReference[]): string {
  const text = isEditing(node) ? promptOf(node.metadata) : promptToSendAgain(node.metadata);
  const isFirst = references[0]?.nodeId === node.id;
  if (!isFirst || node.metadata.composerContent !== undefined) return text;
  const places = references.slice(1).filter(({ kind }) => kind === "image");
  const taken = references.filter(({ kind }) => kind === "image").map(({ label }) => label);
  const before = places.map((reference, index) => ({ ...reference, label: taken[index] ?? reference.label }));
  return relabelMentions(text, before, references);
}

/** Tells once after each undo and redo, in the render that shows what came back. */
function useRestored(): () => boolean {
  const { document } = useCanvas();
  const isRestored = useRef(false);
  const [, showAgain] = useState(0);
  useEffect(
    () =>
      document.onContent(({ origin }) => {
        if (origin !== "restore") return;
        isRestored.current = true;
        showAgain((times) => times + 1);
      }),
    [document],
  );
  return () => {
    const was = isRestored.current;
    isRestored.current = false;
    return was;
  };
}

/**
 * The prompt in the panel of a node. What is typed is kept at once; what others write appears when it opens anew, and
 * what undo brings back at once.
 */
export function usePromptText(node: CanvasNode, references: readonly ComposerReference[]) {
  const { document } = useCanvas();
  const wasRestored = useRestored();
  const [text, setText] = useState(() => textToStartWith(node, references));
  const write = (next: string) => {
    setText(next);
    const current = document.node(node.id);
    if (current) changeMetadata(document, node.id, promptPatch(current, next));
  };

  const wasEditing = isEditing(node);
  const last = useRef({ references, wasEditing });
  useLayoutEffect(() => {
    const before = last.current;
    if (wasRestored()) {
      last.current = { references, wasEditing };
      setText(textToStartWith(node, references));
      return;
    }
    if (before.references === references) return;
    last.current = { references, wasEditing };
    const next = relabelMentions(text, before.references, references);
    if (next === text) return;
    // A result that arrives is no edit of the user's: the prompt that made it stays as it is.
    if (before.wasEditing === wasEditing) write(next);
    else setText(next);
  });
  return [text, write] as const;
}
