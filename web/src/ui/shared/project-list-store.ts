/*
 * Holds in memory which project is being renamed, which ones are selected and which ones a delete
 * question names. The actions change only this view state, not the projects. The three concerns
 * don't touch each other: setting the ids to delete leaves the selection alone, and ids leave the
 * selection only through its own two actions.
 */
import { create } from "zustand";

interface ProjectListUiState {
  editingProjectId: string | null;
  editingProjectTitle: string;
  selectedProjectIds: readonly string[];
  /** The projects that the delete question is about; empty: no question. */
  deleteProjectIds: readonly string[];
  startEditingProject: (id: string, title: string) => void;
  setEditingProjectTitle: (title: string) => void;
  stopEditingProject: () => void;
  toggleSelectedProjectId: (id: string, selected: boolean) => void;
  setDeleteProjectIds: (ids: readonly string[]) => void;
  removeSelectedProjectIds: (ids: readonly string[]) => void;
}

/** View state that several pages with projects share. */
export const useProjectListUiStore = create<ProjectListUiState>()((set) => ({
  editingProjectId: null,
  editingProjectTitle: "",
  selectedProjectIds: [],
  deleteProjectIds: [],
  startEditingProject: (editingProjectId, editingProjectTitle) => set({ editingProjectId, editingProjectTitle }),
  setEditingProjectTitle: (editingProjectTitle) => set({ editingProjectTitle }),
  // The title stays until the next start overwrites it, so editingProjectId alone tells whether a
  // rename is under way.
  stopEditingProject: () => set({ editingProjectId: null }),
  toggleSelectedProjectId: (id, selected) =>
    set(({ selectedProjectIds: ids }) => {
      // Keeps the same array when nothing would change; selecting an id twice doesn't list it
      // twice.
      if (ids.includes(id) === selected) return {};
      return { selectedProjectIds: selected ? [...ids, id] : ids.filter((other) => other !== id) };
    }),
  setDeleteProjectIds: (deleteProjectIds) => set({ deleteProjectIds }),
  removeSelectedProjectIds: (ids) =>
    set((state) => ({ selectedProjectIds: state.selectedProjectIds.filter((id) => !ids.includes(id)) })),
}));
