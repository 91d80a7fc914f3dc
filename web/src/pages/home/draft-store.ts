import { create } from "zustand";
import type { PromptAttachment } from "../../agent/state/panel-store.ts";
import type { HomeCanvasTarget } from "../../project/store/project-store.ts";

const EMPTY = {
  prompt: "",
  attachments: [] as readonly PromptAttachment[],
  target: null as HomeCanvasTarget | null,
};

interface HomeDraftState {
  /** Rises with every reset, so that files which finish loading later are dropped. */
  draftId: number;
  prompt: string;
  attachments: readonly PromptAttachment[];
  /** Where the new canvas goes; without one it belongs to no project. */
  target: HomeCanvasTarget | null;
  setPrompt: (prompt: string) => void;
  setTarget: (target: HomeCanvasTarget | null) => void;
  appendAttachments: (draftId: number, added: readonly PromptAttachment[]) => void;
  removeAttachment: (id: string) => void;
  resetDraft: () => void;
}

/** What stands in the composer of the home page; it outlives the page but not a restart. */
export const useHomeDraftStore = create<HomeDraftState>()((set) => ({
  draftId: 0,
  ...EMPTY,
  setPrompt: (prompt) => set({ prompt }),
  setTarget: (target) => set({ target }),
  appendAttachments: (draftId, added) =>
    set((state) => (state.draftId === draftId ? { attachments: [...state.attachments, ...added] } : state)),
  removeAttachment: (id) =>
    set(({ attachments }) => ({ attachments: attachments.filter((attachment) => attachment.id !== id) })),
  resetDraft: () => set(({ draftId }) => ({ draftId: draftId + 1, ...EMPTY })),
}));
