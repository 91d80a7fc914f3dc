import { useEffect } from "react";
import { Outlet } from "react-router";
import { SettingsDialog } from "../../pages/settings/settings-dialog.tsx";
import { useAccountStore } from "../account-store.ts";
import { ForceUpdateModal } from "../release/force-update-modal.tsx";
import { ReleaseNotesModal } from "../release/release-notes-modal.tsx";
import { useReleaseStore } from "../release/release-store.ts";
import { AppSidebar } from "./app-sidebar.tsx";

/** The frame round every page but the not-found page. */
export function AppLayout() {
  useEffect(() => {
    const { initialize, dispose } = useAccountStore.getState();
    void initialize();
    void useReleaseStore.getState().initialize();
    return dispose;
  }, []);
  return (
    <div className="flex h-full">
      <AppSidebar />
      <main className="relative isolate min-w-0 flex-1 overflow-auto">
        <Outlet />
      </main>
      <SettingsDialog />
      <ForceUpdateModal />
      <ReleaseNotesModal />
    </div>
  );
}
