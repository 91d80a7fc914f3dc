import { useAgentPanelStore } from "../../agent/state/panel-store.ts";
import { PANEL_WIDTH, useResourcesPanelStore } from "../../canvas/resources/panel-store.ts";

const SIDEBAR = 56;
/** The canvas needs it for its own controls and a node. */
const LEAST = 420;

/** In a narrow window the agent and the resources take turns beside the canvas: who is opened last stays. */
export function keepRoomForCanvas(): () => void {
  const agent = useAgentPanelStore;
  const resources = useResourcesPanelStore;
  const isCrowded = () =>
    agent.getState().open &&
    resources.getState().panelOpen &&
    window.innerWidth - SIDEBAR - agent.getState().width - PANEL_WIDTH < LEAST;
  const closeResources = () => {
    if (isCrowded()) resources.getState().closePanel();
  };
  const unfollow = [
    agent.subscribe(closeResources),
    resources.subscribe(() => {
      if (isCrowded()) agent.getState().setOpen(false);
    }),
  ];
  window.addEventListener("resize", closeResources);
  closeResources();
  return () => {
    for (const stop of unfollow) stop();
    window.removeEventListener("resize", closeResources);
  };
}
