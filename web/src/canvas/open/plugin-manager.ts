import { create } from "zustand";

/** The dialog of the plug-ins belongs to the page, which loads it when it is first wanted; the canvas only asks. */
export const usePluginManager = create(() => ({ isOpen: false, wasOpened: false }));

export const openPluginManager = (): void => usePluginManager.setState({ isOpen: true, wasOpened: true });
