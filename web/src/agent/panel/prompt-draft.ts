import { useCallback, useEffect } from "react";
import { create } from "zustand";
import type { ComposerReference } from "../../project/graph/references.ts";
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

/** The prompt that is being written for a canvas. Other pages may begin it, and what couldn't be sent comes back. */
export function usePromptDraft(canvasId: string) {
  const draft = useDrafts((drafts) => drafts[canvasId] ?? EMPTY);
  const change = useCallback(
    (update: (draft: PromptDraft) => Partial<PromptDraft>) =>
      useDrafts.setState(({ [canvasId]: now = EMPTY }) => ({ [canvasId]: { ...now, ...update(now) } })),
    [canvasId],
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
