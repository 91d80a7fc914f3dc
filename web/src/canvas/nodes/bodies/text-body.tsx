/*
 * Shows a text node, lets the user edit it, and lays out its other texts when it is a stack.
 * TextBody picks one of four faces: the editor, the text, the state of the primary entry, or an
 * invitation to write. The editor keeps no draft: each change goes to the board through writeText
 * and comes back as the node's text. Editing is switched on and off by the owner, which hears of
 * its end through onStopEditing.
 */
import { useEffect, useMemo, useRef } from "react";
import { mentionReferencesOf } from "../../../project/graph/references.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { DEFAULT_FONT_SIZE, writeText } from "../../open/actions/change-node.ts";
import { setPrimaryItem } from "../../open/actions/stack-items.ts";
import { useCanvas, useCanvasState } from "../../open/canvas-context.ts";
import { primaryOf } from "../stack-grid.ts";
import { MentionTextarea } from "../text/mention-textarea.tsx";
import { Face, NodeButton } from "./face.tsx";
import { StackCard, StackGhosts, StackToggle } from "./stack-frame.tsx";
import { TextItemState } from "./status-bodies.tsx";

/**
 * The editor and the read-only text share this, so the letters keep their size when editing
 * starts. A size of 20 gives a line height of 33px; a missing size or 0 takes the default.
 */
const typeOf = ({ metadata }: CanvasNode) => {
  const fontSize = metadata.fontSize || DEFAULT_FONT_SIZE;
  return { fontSize, lineHeight: `${Math.round(fontSize * 1.65)}px` };
};

/**
 * The paragraph is centred by its auto margins: they shrink to nothing when the text is too long,
 * so its first lines can still be scrolled to.
 */
const ReadOnlyText = ({ node, text }: { node: CanvasNode; text: string }) => (
  <div data-canvas-scroll className="flex size-full overflow-y-auto overscroll-contain p-4">
    <p className="m-auto w-full whitespace-pre-wrap break-words font-mono text-(--node-text)" style={typeOf(node)}>
      {text}
    </p>
  </div>
);

function TextEditor({ node, text, onStop }: { node: CanvasNode; text: string; onStop: () => void }) {
  const { board } = useCanvas();
  const { t } = useTranslation();
  const field = useRef<HTMLTextAreaElement>(null);
  const connections = useCanvasState((state) => state.connections);
  // The nodes are read without subscribing to them: every letter typed changes a node, and the
  // references would be gathered anew each time. They are renewed when the connections change.
  const references = useMemo(() => {
    const self = board.node(node.id);
    return self ? mentionReferencesOf(self, board.getState().nodes, connections) : [];
  }, [board, node.id, connections]);

  // onStop should stay the same function between renders. A new one runs this effect again, which
  // puts the caret back at the end in the middle of typing.
  useEffect(() => {
    const element = field.current;
    if (!element) return;
    // Without preventScroll the browser may scroll the elements around the field to bring it into
    // view.
    element.focus({ preventScroll: true });
    element.setSelectionRange(element.value.length, element.value.length);
    const leave = ({ target }: PointerEvent) => {
      // The list of candidates stands outside of the field.
      const isOwn = target instanceof Element && target.closest("[data-slot=anchored-popover]");
      if (!isOwn && target !== element) onStop();
    };
    // Heard in the capture phase, so that no handler further down can hide the press by stopping
    // it.
    addEventListener("pointerdown", leave, true);
    return () => {
      removeEventListener("pointerdown", leave, true);
      // Whatever took the field away: it must not come back by itself, and catch what is typed elsewhere.
      if (!element.isConnected) onStop();
    };
  }, [onStop]);

  return (
    <MentionTextarea
      ref={field}
      value={text}
      references={references}
      highlightLabels={false}
      aria-label={node.title || t("canvas.node.untitled")}
      placeholder={t("canvas.node.editText")}
      spellCheck={false}
      data-canvas-no-zoom
      containerClassName="size-full"
      className="size-full cursor-text select-text resize-none content-center bg-transparent p-4 font-mono text-(--node-text) outline-none placeholder:text-(--node-placeholder)"
      style={typeOf(node)}
      onChange={(content) => writeText(board, node.id, content)}
      onBlur={onStop}
      onKeyDown={(event) => {
        // While an input method is composing, Escape belongs to it and must not end the editing.
        if (event.key !== "Escape" || event.nativeEvent.isComposing) return;
        // Handlers further up don't get this Escape: it ends the editing and nothing more.
        event.stopPropagation();
        onStop();
      }}
      onPointerDown={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
    />
  );
}

export interface TextBodyProps {
  node: CanvasNode;
  isExpanded: boolean;
  isEditing: boolean;
  onStopEditing: () => void;
}

export function TextBody({ node, isExpanded, isEditing, onStopEditing }: TextBodyProps) {
  const { t } = useTranslation();
  const { board } = useCanvas();
  const { texts = [], primaryTextId, content = "" } = node.metadata;
  const primary = primaryOf(texts, primaryTextId);
  // A primary entry that has no text falls back to the node's own content. Only when both are
  // empty does its state show, so a loading entry doesn't hide text that is there.
  const text = primary?.content || content;
  // A single text is no stack: it gets no edges, no toggle and no cards.
  const isStack = texts.length > 1;
  // The cards leave out the primary entry by identity and are numbered after that. With four texts
  // and the second one primary, the others get index 0, 1 and 2, while count stays 4.
  return (
    <>
      {isStack && <StackGhosts count={texts.length} isExpanded={isExpanded} />}
      <div className={isStack ? "node-face bg-(--node-fill)" : "node-face"}>
        {isEditing ? (
          <TextEditor node={node} text={text} onStop={onStopEditing} />
        ) : text ? (
          <ReadOnlyText node={node} text={text} />
        ) : primary ? (
          <TextItemState item={primary} />
        ) : (
          <Face>{t("canvas.node.editText")}</Face>
        )}
      </div>
      {isStack && (
        <StackToggle
          nodeId={node.id}
          isExpanded={isExpanded}
          label={t(isExpanded ? "canvas.node.textBatchExpanded" : "canvas.node.textBatchCollapsed")}
          className="absolute top-2 right-2 z-10"
        >
          {t("canvas.controls.texts", { count: texts.length })}
        </StackToggle>
      )}
      {isStack &&
        isExpanded &&
        texts
          .filter((item) => item !== primary)
          .map((item, index) => (
            <StackCard key={item.id} node={node} index={index} count={texts.length}>
              {item.content ? (
                <>
                  <ReadOnlyText node={node} text={item.content} />
                  <NodeButton
                    data-once
                    className="absolute top-2 right-2"
                    onClick={() => setPrimaryItem(board, node.id, item.id)}
                  >
                    {t("canvas.node.setPrimaryText")}
                  </NodeButton>
                </>
              ) : (
                <TextItemState item={item} />
              )}
            </StackCard>
          ))}
    </>
  );
}
