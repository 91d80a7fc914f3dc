/*
 * Draws the frame that stays in place while routes change: the sidebar, the agent dock beside an
 * open canvas, the routed page in the Outlet, and the dialogs. Mounting it also starts the account
 * and release stores, and unmounting it ends the account work. The canvas id in the address
 * decides whether the dock is there and when the plugin manager's state is reset.
 */
import { useEffect } from "react";
import { Outlet, useMatch } from "react-router";
import { AgentDock } from "../../agent/panel/agent-dock.tsx";
import { usePluginManager } from "../../canvas/open/plugin-manager.ts";
import { useAccountStore } from "../../generation/sources/account-store.ts";
import { followPlanOwner } from "../../generation/sources/managed-models.ts";
import { SettingsDialog } from "../../pages/settings/settings-dialog.tsx";
import { HAS_AGENT_BRIDGE } from "../../ui/shared/bridge.ts";
import { lazyPart, NotLoadedNotice } from "../../ui/shared/lazy-part.tsx";
import { ForceUpdateModal } from "../release/force-update-modal.tsx";
import { ReleaseNotesModal } from "../release/release-notes-modal.tsx";
import { useReleaseStore } from "../release/release-store.ts";
import { AppSidebar } from "./app-sidebar.tsx";
import { useSlidingSides } from "./use-sliding-sides.ts";

/**
 * The dynamic import puts off loading this module; it is asked for once hasPluginManager lets the
 * component render.
 */
const PluginManager = lazyPart(() => import("../../plugins/manager/plugin-manager.tsx"), NotLoadedNotice);

/** The frame round every page but the not-found page. */
export function AppLayout() {
  // Runs once per mount and takes the actions through getState, so store changes don't draw the
  // frame again. The plan owner is followed before initialize starts, so that no change made by it
  // is missed. The cleanup undoes both.
  useEffect(() => {
    const { initialize, dispose } = useAccountStore.getState();
    const unfollow = followPlanOwner();
    void initialize();
    void useReleaseStore.getState().initialize();
    return () => {
      unfollow();
      dispose();
    };
  }, []);
  // Undefined on every route that doesn't match, because useMatch gives null there.
  const canvasId = useMatch("/canvas/:projectId/:canvasId")?.params.canvasId;
  const { dock, page } = useSlidingSides();
  const hasPluginManager = usePluginManager((state) => state.wasOpened);
  // Leaving the canvas puts the plugin manager's state back to its start. Going from one canvas
  // straight to another runs the effect too, but the id is still set, so nothing is reset.
  useEffect(() => {
    if (!canvasId) usePluginManager.setState(usePluginManager.getInitialState());
  }, [canvasId]);
  return (
    <div className="flex h-full">
      <AppSidebar />
      {canvasId && HAS_AGENT_BRIDGE && <AgentDock ref={dock} canvasId={canvasId} />}
      <main ref={page} className="relative isolate min-w-0 flex-1 overflow-auto">
        <Outlet />
      </main>
      <SettingsDialog />
      <ForceUpdateModal />
      <ReleaseNotesModal />
      {hasPluginManager && <PluginManager />}
    </div>
  );
}
