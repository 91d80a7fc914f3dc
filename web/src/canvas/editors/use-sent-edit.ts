/*
 * Runs one edit at a time for an editor: `send` hands over a controller and a callback for the
 * placed result, and `close` aborts whatever is still running.
 */
import { useRef, useState } from "react";
import { messageOf } from "../../lib/message-of.ts";
import { notify } from "../../ui/controls/notify.tsx";
import type { EditOptions } from "../generation/derived-edits.ts";
import { useCanvas } from "../open/canvas-context.ts";
import { nodeRect } from "../open/view/node-extent.ts";
import { revealNodes } from "../open/view/reveal-panel.ts";

type SentEdit = Required<Pick<EditOptions, "controller" | "onPlaced">>;

/** The editor stays until the result has its place on the canvas. Whoever closes it before then gives the edit up. */
export function useSentEdit(onClose: () => void) {
  const canvas = useCanvas();
  const [isSending, setSending] = useState(false);
  const running = useRef<AbortController | null>(null);

  const send = async (begin: (edit: SentEdit) => Promise<void>) => {
    // The ref changes at once, whereas `isSending` stays false until the next render and would let
    // a quick second press through.
    if (running.current) return;
    const controller = new AbortController();
    const onPlaced = (nodeId: string) => {
      // Let go before closing, so that a later `close` can't abort an edit whose result is already
      // placed.
      running.current = null;
      onClose();
      const result = canvas.board.node(nodeId);
      if (result) revealNodes(canvas, nodeRect(result));
    };
    running.current = controller;
    setSending(true);
    try {
      await begin({ controller, onPlaced });
    } catch (error) {
      notify("error", messageOf(error));
    } finally {
      running.current = null;
      setSending(false);
    }
  };
  const close = () => {
    running.current?.abort();
    onClose();
  };
  return { isSending, send, close };
}
