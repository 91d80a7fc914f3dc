import { useCallback, useEffect, useMemo } from "react";
import { create } from "zustand";
import { canvasHost } from "../../canvas/open/canvas-host.ts";
import { keepUnfinished, readUnfinished, type Unfinished } from "../../lib/storage/unfinished.ts";
import { type ComposerReference, toActiveComposerReferences } from "../../project/graph/references.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { namedReferences } from "../composer/composer-value.ts";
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
interface KeptPrompt extends Unfinished {
  /** The nodes that it names, without what they show. */
  named: readonly ComposerReference[];
}

function keepText(canvasId: string, { text, references }: PromptDraft): void {
  const { findCanvas } = useProjectStore.getState();
  const { [canvasId]: _, ...others } = readUnfinished(FORM);
  const kept = Object.entries(others).filter(([id]) => findCanvas(id));
  const named = namedReferences(text, references).map(({ previewUrl: _url, text: _text, ...one }) => one);
  const prompt: KeptPrompt = { saved: "", edited: text, named };
  keepUnfinished(FORM, Object.fromEntries(text ? [...kept, [canvasId, prompt]] : kept));
}

function keptDraft(canvasId: string): PromptDraft {
  const { edited: text = "", named = [] }: Partial<KeptPrompt> = readUnfinished(FORM)[canvasId] ?? {};
  const nodes = named.length > 0 ? toActiveComposerReferences(canvasHost(canvasId).getNodes()) : [];
  // Labels follow the canvas, but the text holds those of its time. A node may also have nothing to show just now.
  const references = named.map((one) => ({
    ...one,
    ...nodes.find(({ nodeId }) => nodeId === one.nodeId),
    label: one.label,
  }));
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
  /** Empties it for a prompt that is being sent, and keeps its text until the next change: the user may quit before. */
  const clear = () => useDrafts.setState({ [canvasId]: { ...draft, text: "", attachments: [] } });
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
  return { draft, change, clear };
}
