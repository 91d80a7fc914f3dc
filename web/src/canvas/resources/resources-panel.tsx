/*
 * Draws the resources panel: a header with export and close buttons, and two tabs, for the
 * canvas's elements and for the asset library. The chosen tab comes from the shared panel store,
 * so it outlives the panel, which is taken down after it has slid out. Whether an export runs is
 * known to this component alone and only drives the button.
 */
import { Download, FolderOpen, X } from "lucide-react";
import { useState } from "react";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { Tabs, TabsContent, TabsList, TabsTrigger } from "../../ui/controls/tabs.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { useCanvas } from "../open/canvas-context.ts";
import { AssetLibraryPanel } from "./assets/asset-library-panel.tsx";
import { CanvasElementsList } from "./elements/canvas-elements-list.tsx";
import { exportProject } from "./export-notices.ts";
import { type ResourcesTab, useResourcesPanelStore } from "./panel-store.ts";

/**
 * With min-h-0 a tab may become lower than its content, so that a long list can scroll inside it
 * instead of stretching the panel.
 */
const TAB = "mt-0 flex min-h-0 flex-1 flex-col pt-0";

/** Everything that can be used on the canvas: what is on it, and the user's saved assets. */
export default function ResourcesPanel() {
  const { t } = useTranslation();
  const { projectId, canvasId } = useCanvas();
  const { tab, setTab, closePanel } = useResourcesPanelStore();
  const [isExporting, setExporting] = useState(false);
  const exportAll = async () => {
    // The flag is needed as state because the export outlasts the click.
    setExporting(true);
    await exportProject({ projectId, canvasId });
    // A failed export is caught and told within exportProject, so this is reached then too and the
    // button stops loading.
    setExporting(false);
  };
  return (
    <section aria-label={t("canvas.resources")} className="flex h-full flex-col text-sm">
      <header className="flex h-12 shrink-0 items-center gap-2 pr-2.5 pl-4">
        <FolderOpen className="size-4 text-(--canvas-muted)" aria-hidden />
        <h2 className="min-w-0 flex-1 truncate font-semibold">{t("canvas.resources")}</h2>
        <IconButton
          icon={Download}
          label={t("canvas.exportCurrent")}
          loading={isExporting}
          onClick={() => void exportAll()}
        />
        <IconButton icon={X} label={t("canvas.resourcesClose")} onClick={closePanel} />
      </header>
      <Tabs
        value={tab}
        onValueChange={(value) => setTab(value as ResourcesTab)}
        className="flex min-h-0 flex-1 flex-col"
      >
        <TabsList className="shrink-0 border-(--canvas-border) px-4">
          <TabsTrigger value="canvas">{t("canvas.sidePanel.canvas")}</TabsTrigger>
          <TabsTrigger value="assets">{t("canvas.sidePanel.assets")}</TabsTrigger>
        </TabsList>
        <TabsContent value="canvas" className={TAB}>
          <CanvasElementsList />
        </TabsContent>
        <TabsContent value="assets" className={TAB}>
          <AssetLibraryPanel />
        </TabsContent>
      </Tabs>
    </section>
  );
}
