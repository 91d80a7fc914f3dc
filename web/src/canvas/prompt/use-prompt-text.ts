import { useEffect, useLayoutEffect, useRef, useState } from "react";
import type { ComposerReference } from "../../project/graph/references.ts";
import { type MentionSource, meantBy, withPresentLabels } from "../generation/mention-references.ts";
import { isEditing, promptPatch, promptToSendAgain } from "../generation/prompt-text.ts";
import { mentionsIn, relabelMentions } from "../generation/relabel-mentions.ts";
import { changeMetadata } from "../open/actions/change-node.ts";
import { useCanvas } from "../open/canvas-context.ts";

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
export function usePromptText(
  asked: Pick<MentionSource, "node" | "mode" | "config">,
  references: readonly ComposerReference[],
) {
  const { node } = asked;
  const { board } = useCanvas();
  const wasRestored = useRestored();
  const kept = () => [promptToSendAgain(node.metadata), { ...asked, ...board.getState() }, references] as const;
  const keptText = () => withPresentLabels(...kept());
  const [text, setText] = useState(keptText);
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
      setText(keptText());
      return;
    }
    if (before.references === references) return;
    last.current = { references, wasEditing };
    const lacks = (list: readonly ComposerReference[]) => (id: string) => !list.some(({ nodeId }) => nodeId === id);
    const isAnyGone = before.references.some(({ nodeId }) => lacks(references)(nodeId));
    // A copy's prompt names pictures that are connected to it one by one.
    if (!isAnyGone && Object.values(meantBy(...kept()) ?? {}).some(lacks(before.references))) {
      setText(keptText());
      return;
    }
    const next = relabelMentions(text, before.references, references);
    if (next === text) return;
    // A result that arrives is no edit of the user's: the prompt that made it stays as it is. Nor is another language.
    if (before.wasEditing === wasEditing && (isAnyGone || next !== keptText())) write(next);
    else setText(next);
  });
  return [text, write] as const;
}
