/*
 * A button that flips the open flag in the panel store, which the dock reads to show or hide the
 * panel.
 */
import { Sparkles } from "lucide-react";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { HAS_AGENT_BRIDGE } from "../../ui/shared/bridge.ts";
import { useAgentPanelStore } from "../state/panel-store.ts";

/** Opens and closes the agent's panel, from the canvas. */
export function AgentToggle() {
  const { t } = useTranslation();
  const { open, setOpen } = useAgentPanelStore();
  // Returns after the hooks, as React needs them called in the same order on each render.
  if (!HAS_AGENT_BRIDGE) return null;
  return (
    <IconButton
      icon={Sparkles}
      size="lg"
      label={t(open ? "topNav.closeAgent" : "canvas.openAgent")}
      aria-pressed={open}
      className="aria-pressed:bg-(--canvas-active)"
      onClick={() => setOpen(!open)}
    />
  );
}
