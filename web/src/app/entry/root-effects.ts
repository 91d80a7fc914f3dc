/*
 * Starts what runs for the whole life of the page: reading the AI sources, asking about a
 * connection from the address, and a row of listeners. Effects run in the order they are written,
 * but none waits for the asynchronous work of an earlier one. Most hand the result of their call
 * back to React as the clean-up, which matters in development, where StrictMode starts, stops and
 * starts them again.
 */
import { useEffect } from "react";
import { serveCanvases } from "../../agent/canvas-bridge/serve-canvases.ts";
import { followAgentSessions } from "../../agent/root-listener.ts";
import { followEntityRefs } from "../../canvas/generation/script/follow-entity-refs.ts";
import { followProviders } from "../../generation/config/let-in-providers.ts";
import { useAiSourceStore } from "../../generation/sources/ai-source-store.ts";
import { startPlugins } from "../../plugins/start.ts";
import { onDatabaseAside } from "../../project/store/host-copy.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { takeDoubleClicksForOne } from "../../ui/controls/double-click.ts";
import { showCutOffTexts } from "./cut-off-texts.ts";
import { directImport } from "./direct-import.tsx";
import { showHiddenFiles } from "./hidden-files.ts";
import { keepPinchesOffPage } from "./pinches.ts";
import { keepRoomForCanvas } from "./room-for-canvas.ts";
import { refuseSaveKey } from "./save-key.ts";
import { showSaveNotices } from "./save-notices.ts";
import { refuseStrayDrops } from "./stray-drops.ts";

/** They were asked for in vain. */
function readAiSourcesAgain(): void {
  const { retry } = useAiSourceStore.getState();
  // A failed retry must not surface as an unhandled rejection.
  retry().catch(() => undefined);
}

/** What belongs to the page as a whole and to no screen. */
export function useRootEffects() {
  // The recovery is loaded only when hydrating has failed, and the last catch takes a failure of
  // the recovery itself. The question doesn't wait for any of this; it does nothing unless the
  // address was taken before and held a connection.
  useEffect(() => {
    // An import of settings that a crash has cut short is taken back. Any other failure is kept in the store, where the
    // settings show it.
    useAiSourceStore
      .getState()
      .hydrate()
      .catch(async () => (await import("../../pages/settings/settings-file.ts")).recoverInterruptedImport())
      .catch(() => undefined);
    void directImport.ask();
  }, []);
  useEffect(() => followProviders(), []);
  useEffect(() => showSaveNotices(useProjectStore), []);
  // Another listener for the same event, in the save notices, tells the user; this one only reads
  // the sources again.
  useEffect(() => onDatabaseAside(readAiSourcesAgain), []);
  useEffect(() => keepRoomForCanvas(), []);
  useEffect(() => refuseStrayDrops(), []);
  useEffect(() => refuseSaveKey(), []);
  useEffect(() => takeDoubleClicksForOne(), []);
  useEffect(() => keepPinchesOffPage(), []);
  useEffect(() => showCutOffTexts(), []);
  useEffect(() => showHiddenFiles(), []);
  useEffect(() => followEntityRefs(), []);
  useEffect(() => startPlugins(), []);
  useEffect(() => {
    const agent = window.lumavane?.agent;
    // In a plain browser there is no desktop bridge, so nothing starts and nothing has to be
    // stopped.
    if (!agent) return;
    const canvases = serveCanvases(agent);
    const unfollow = followAgentSessions({ agent, ...canvases });
    return () => {
      // The sessions were given what serves the canvases, so they are let go first.
      unfollow();
      canvases.stop();
    };
  }, []);
}
