import { useCallback, useEffect, useMemo } from "react";
import { create } from "zustand";
import { canvasHost } from "../../canvas/open/canvas-host.ts";
import { keepUnfinished, readUnfinished } from "../../lib/storage/unfinished.ts";
import { MENTION_PATTERN, nodeToken } from "../../project/graph/mention-tokens.ts";
import { type ComposerReference, toActiveComposerReferences } from "../../project/graph/references.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { referenceMarker, segmentComposerValue } from "../composer/composer-value.ts";
import { type PromptAttachment, useAgentPanelStore } from "../state/panel-store.ts";

/** A prompt that is being written. */
export interface PromptDraft {
  text: string;
  attachments: readonly PromptAttachment[];
  /** Nodes that its text may name. */
  references: readonly ComposerReference[];
}
const EMPTY: PromptDraft = { text: "", attachments: [], references: [] };

/** By canvas, so that what is half typed waits there for the user's return. */
const useDrafts = create<Readonly<Record<string, PromptDraft>>>(() => ({}));

/** Their texts outlive the program, each as long as its canvas. */
const FORM = "agent prompts";

/** Nodes stand in it by their ids: labels follow the canvas. */
function keepText(canvasId: string, { text, references }: PromptDraft): void {
  const { findCanvas } = useProjectStore.getState();
  const texts = Object.entries(readUnfinished(FORM)).filter(([id]) => id !== canvasId && findCanvas(id));
  const pieces = segmentComposerValue(text, references).map((piece) =>
    piece.type === "reference" ? nodeToken(piece.reference.nodeId) : piece.type === "text" ? piece.value : "",
  );
  if (text) texts.push([canvasId, { saved: "", edited: pieces.join("") }]);
  keepUnfinished(FORM, Object.fromEntries(texts));
}

function keptDraft(canvasId: string): PromptDraft {
  const kept = readUnfinished(FORM)[canvasId]?.edited;
  if (!kept) return EMPTY;
  const nodes = toActiveComposerReferences(canvasHost(canvasId).getNodes());
  const references = nodes.filter(({ nodeId }) => kept.includes(nodeToken(nodeId)));
  const text = kept.replace(MENTION_PATTERN, (token, kind, id) => {
    const reference = references.find(({ nodeId }) => nodeId === id);
    return reference ? referenceMarker(reference) : kind === "node" ? "" : token;
  });
  return { ...EMPTY, text, references };
}

/** The prompt that is being written for a canvas. Other pages may begin it, and what couldn't be sent comes back. */
export function usePromptDraft(canvasId: string) {
  const kept = useMemo(() => keptDraft(canvasId), [canvasId]);
  const draft = useDrafts((drafts) => drafts[canvasId] ?? kept);
  const change = useCallback(
    (update: (draft: PromptDraft) => Partial<PromptDraft>) => {
      const now = useDrafts.getState()[canvasId] ?? kept;
      const next = { ...now, ...update(now) };
      useDrafts.setState({ [canvasId]: next });
      keepText(canvasId, next);
    },
    [canvasId, kept],
  );
  useEffect(() => {
    const takeOver = () => {
      const handed = useAgentPanelStore.getState().takeHanded(canvasId, false);
      if (!handed) return;
      change(({ text, attachments }) => ({
        text: [handed.text, text].filter(Boolean).join("\n"),
        attachments: [...handed.attachments, ...attachments],
      }));
    };
    takeOver();
    return useAgentPanelStore.subscribe(takeOver);
  }, [canvasId, change]);
  return { draft, change };
}
