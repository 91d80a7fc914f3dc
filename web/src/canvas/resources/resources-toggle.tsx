/*
 * Draws the button that opens and closes the resources panel. Its label and pressed look come from
 * the shared store, so they also follow when the panel is closed by its own button.
 */
import { FolderOpen } from "lucide-react";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { useResourcesPanelStore } from "./panel-store.ts";

export function ResourcesToggle() {
  const { t } = useTranslation();
  const { panelOpen, togglePanel } = useResourcesPanelStore();
  return (
    <IconButton
      icon={FolderOpen}
      size="lg"
      label={t(panelOpen ? "canvas.resourcesClose" : "canvas.resources")}
      aria-pressed={panelOpen}
      className="aria-pressed:bg-(--canvas-active)"
      onClick={togglePanel}
    />
  );
}
