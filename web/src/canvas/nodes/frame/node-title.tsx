/*
 * Shows the title of a node and swaps it for a text field while it is renamed. TitleField holds a
 * draft of its own, and the board hears of it once, when the field is left. Enter, losing the
 * focus and a press elsewhere all lead to commit; Escape leaves without it.
 */
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { renameNode } from "../../open/actions/change-node.ts";
import { useCanvas } from "../../open/canvas-context.ts";

const NODE_TITLE_MAX_LENGTH = 64;
const stop = (event: { stopPropagation(): void }) => event.stopPropagation();

interface NodeTitleProps {
  nodeId: string;
  title: string;
  isShown: boolean;
}

/** The title above a node. A double click edits it. */
export function NodeTitle({ nodeId, title, isShown }: NodeTitleProps) {
  const { t } = useTranslation();
  const [isRenaming, setRenaming] = useState(false);
  // Asked before isShown, so a title that would be hidden meanwhile doesn't take the field away
  // from under the user.
  if (isRenaming) return <TitleField nodeId={nodeId} title={title} onDone={() => setRenaming(false)} />;
  if (!isShown) return null;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the title is also in the node's information.
    <div
      className="node-title truncate"
      title={t("canvas.node.renameHint")}
      onPointerDown={stop}
      onDoubleClick={(event) => {
        event.stopPropagation();
        setRenaming(true);
      }}
    >
      {title || t("canvas.node.untitled")}
    </div>
  );
}

function TitleField({ nodeId, title, onDone }: { nodeId: string; title: string; onDone: () => void }) {
  const { t } = useTranslation();
  const { board } = useCanvas();
  const field = useRef<HTMLInputElement>(null);
  const [pending, setPending] = useState(title);
  // A ref and not state: one click outside can bring both a press and a blur, and the second must
  // see at once that the first has finished.
  const isOver = useRef(false);
  // A title changed from elsewhere replaces the draft.
  useEffect(() => setPending(title), [title]);
  useEffect(() => {
    field.current?.select();
  }, []);

  const commit = () => {
    // Leaving by Enter or Escape also takes the focus away.
    if (isOver.current) return;
    isOver.current = true;
    // "  Cat " is saved as "Cat". A blank field keeps the old title, and a node that had none gets
    // the untitled text.
    const next = pending.trim() || title || t("canvas.node.untitled");
    if (next !== title) renameNode(board, nodeId, next);
    onDone();
  };
  // The listener below is added once and would hold the commit of the first render, with the draft
  // as it was then. The ref gives it the latest.
  const commitLatest = useRef(commit);
  commitLatest.current = commit;
  useEffect(() => {
    const leave = ({ target }: PointerEvent) => target !== field.current && commitLatest.current();
    addEventListener("pointerdown", leave, true);
    return () => removeEventListener("pointerdown", leave, true);
  }, []);

  return (
    <input
      ref={field}
      // biome-ignore lint/a11y/noAutofocus: the user has just asked to type here.
      autoFocus
      value={pending}
      maxLength={NODE_TITLE_MAX_LENGTH}
      aria-label={t("canvas.nodeToolbar.name")}
      className="node-title select-text rounded-md border border-(--node-active-stroke) bg-(--node-panel) px-1.5 text-(--node-text) outline-none"
      onChange={({ target }) => setPending(target.value)}
      onBlur={commit}
      onKeyDown={(event) => {
        // Keys typed here stay away from handlers further up, so that writing can't set off their
        // shortcuts.
        event.stopPropagation();
        if (event.nativeEvent.isComposing) return;
        if (event.key === "Enter") commit();
        if (event.key === "Escape") {
          // Set before leaving, so that a blur on the way out doesn't save the draft.
          isOver.current = true;
          onDone();
        }
      }}
      onPointerDown={stop}
      onDoubleClick={stop}
    />
  );
}
