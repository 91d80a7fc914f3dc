import { useEffect, useLayoutEffect, useRef, useState } from "react";
import type { ComposerReference } from "../../project/graph/references.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { isEditing, promptOf, promptPatch, promptToSendAgain } from "../generation/prompt-text.ts";
import { mentionsIn, relabelMentions, relabelWritten } from "../generation/relabel-mentions.ts";
import { changeMetadata } from "../open/actions/change-node.ts";
import { useCanvas } from "../open/canvas-context.ts";

/**
 * The prompt as it reads with the references of now. A picture was asked for before it took the first place among those
 * of its own node: each label meant the next one, and the last label none that is left.
 */
function textToStartWith(node: CanvasNode, references: readonly ComposerReference[]): string {
  const text = isEditing(node) ? promptOf(node.metadata) : promptToSendAgain(node.metadata);
  const { mentions } = node.metadata;
  // Sent prompts are trimmed.
  const isBefore = references[0]?.nodeId === node.id && node.metadata.composerContent === undefined;
  if (mentions?.text.trim() === text.trim()) {
    return relabelWritten(mentions, text, references, isBefore ? node.id : undefined);
  }
  const pictures = references.filter(({ kind }) => kind === "image");
  // Alone, it was made of words: "Image 1" may be some of them.
  if (!isBefore || pictures.length === 1) return text;
  const before = pictures.map((picture, index) => ({ ...picture, nodeId: pictures[index + 1]?.nodeId ?? "" }));
  return relabelMentions(text, before, references);
}

/** Tells once after each undo and redo, in the render that shows what came back. */
function useRestored(): () => boolean {
  const { board } = useCanvas();
  const isRestored = useRef(false);
  const [, showAgain] = useState(0);
  useEffect(
    () =>
      board.onContent(({ origin }) => {
        if (origin !== "restore") return;
        isRestored.current = true;
        showAgain((times) => times + 1);
      }),
    [board],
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
  const { board } = useCanvas();
  const wasRestored = useRestored();
  const [text, setText] = useState(() => textToStartWith(node, references));
  const write = (next: string) => {
    setText(next);
    const current = board.node(node.id);
    const patch = { mentions: mentionsIn(next, last.current.references) };
    if (current) changeMetadata(board, node.id, { ...promptPatch(current, next), ...patch }, "prompt");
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
