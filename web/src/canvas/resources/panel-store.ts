import { create } from "zustand";

const KEY = "canvas-resources-open";
export const PANEL_WIDTH = 320;

export type ResourcesTab = "canvas" | "assets";
interface ResourcesPanelState {
  panelOpen: boolean;
  tab: ResourcesTab;
  openPanel(): void;
  closePanel(): void;
  togglePanel(): void;
  setTab(tab: ResourcesTab): void;
}

/** Whether the panel beside the canvas is open: the same for all canvases, and after a restart. */
export const useResourcesPanelStore = create<ResourcesPanelState>()((set, get) => {
  const show = (panelOpen: boolean) => {
    if (get().panelOpen === panelOpen) return;
    localStorage.setItem(KEY, panelOpen ? "1" : "0");
    set({ panelOpen });
  };
  return {
    panelOpen: localStorage.getItem(KEY) === "1",
    tab: "canvas",
    openPanel: () => show(true),
    closePanel: () => show(false),
    togglePanel: () => show(!get().panelOpen),
    setTab: (tab) => set({ tab }),
  };
});
