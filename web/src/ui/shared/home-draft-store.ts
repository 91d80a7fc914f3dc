import { create } from "zustand";

export interface ProjectTarget {
  projectId: string;
  canvasId?: string;
}
export interface PromptAttachment {
  id: string;
  name: string;
  type: string;
  size: number;
  url: string;
  dataUrl: string;
  width?: number;
  height?: number;
}

const EMPTY = {
  prompt: "",
  attachments: [] as readonly PromptAttachment[],
  projectTarget: null as ProjectTarget | null,
};

interface HomeDraftState {
  /** Rises with every reset, so that files which finish loading later are dropped. */
  draftId: number;
  prompt: string;
  attachments: readonly PromptAttachment[];
  projectTarget: ProjectTarget | null;
  setPrompt: (prompt: string) => void;
  setProjectTarget: (target: ProjectTarget | null) => void;
  appendAttachments: (draftId: number, added: readonly PromptAttachment[]) => void;
  removeAttachment: (id: string) => void;
  resetDraft: () => void;
}

/** What stands in the composer of the home page; it outlives the page but not a restart. */
export const useHomeDraftStore = create<HomeDraftState>()((set) => ({
  draftId: 0,
  ...EMPTY,
  setPrompt: (prompt) => set({ prompt }),
  setProjectTarget: (projectTarget) => set({ projectTarget }),
  appendAttachments: (draftId, added) =>
    set((state) => (state.draftId === draftId ? { attachments: [...state.attachments, ...added] } : state)),
  removeAttachment: (id) =>
    set(({ attachments }) => ({ attachments: attachments.filter((attachment) => attachment.id !== id) })),
  resetDraft: () => set(({ draftId }) => ({ draftId: draftId + 1, ...EMPTY })),
}));
