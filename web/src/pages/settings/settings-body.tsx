/*
 * Builds the inside of the settings dialog: the notice about sources, the navigation and the panel
 * of the current tab. PANELS is joined with SETTINGS_TABS into OFFERED, from which both the
 * navigation and the panels are drawn, so the two can't differ. Every change of tab passes through
 * the memory guard, which gets the actual change as a callback. On mounting, the source store is
 * asked to hydrate; an error it records appears in the notice, which offers to retry or to recover
 * an interrupted import.
 */
import { Brain, CircleUser, CloudSync, HardDrive, type LucideIcon, Network, SlidersHorizontal, X } from "lucide-react";
import { type ReactNode, type RefObject, useEffect, useState } from "react";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { useAiSourceStore } from "../../generation/sources/ai-source-store.ts";
import { Button } from "../../ui/controls/button.tsx";
import { DialogClose } from "../../ui/controls/dialog.tsx";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { notify } from "../../ui/controls/notify.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { SETTINGS_TABS, type SettingsTab, tabLabel } from "../../ui/shared/settings-tables.ts";
import { MemoryEditor, type MemoryGuard } from "../memory/memory-editor.tsx";
import { AccountTab } from "./account/account-tab.tsx";
import { ChannelsTab } from "./channels/channels-tab.tsx";
import { PreferencesTab } from "./preferences/preferences-tab.tsx";
import { recoverInterruptedImport } from "./settings-file.ts";
import { SettingsNavigation } from "./settings-navigation.tsx";
import { StorageTab } from "./storage/storage-tab.tsx";
import { WebdavTab } from "./webdav/webdav-tab.tsx";

type TabKey = SettingsTab["key"];
/**
 * What a tab needs besides its key and label. A panel gets no props of its own: whatever it needs
 * comes through the arguments of render.
 */
export interface SettingsPanel {
  icon: LucideIcon;
  /**
   * open moves to another tab, by way of the memory guard. isShown matters to panels that stay
   * mounted while hidden, since being rendered doesn't tell them that they are visible.
   */
  render: (open: (tab: TabKey) => void, memory: RefObject<MemoryGuard | null>, isShown: boolean) => ReactNode;
}
/** What each tab shows; one without a panel isn't offered. */
const PANELS: Partial<Record<TabKey, SettingsPanel>> = {
  account: { icon: CircleUser, render: (open) => <AccountTab onChooseModel={() => open("preferences")} /> },
  channels: { icon: Network, render: () => <ChannelsTab /> },
  preferences: {
    icon: SlidersHorizontal,
    // Leads from the model pickers to the channels tab when a provider is missing.
    render: (open) => <PreferencesTab onManageProviders={() => open("channels")} />,
  },
  webdav: { icon: CloudSync, render: () => <WebdavTab /> },
  "local-storage": { icon: HardDrive, render: (_open, _memory, isShown) => <StorageTab active={isShown} /> },
  memory: { icon: Brain, render: (_, memory) => <UserMemory guard={memory} /> },
};
/**
 * Keeps the order of SETTINGS_TABS. An empty array adds nothing in flatMap, so a tab without a
 * panel drops out here and needs no check later.
 */
const OFFERED = SETTINGS_TABS.flatMap((tab) => {
  const panel = PANELS[tab.key];
  return panel ? { ...panel, tab } : [];
});

/**
 * Passes the guard on as the editor's ref. The ref is filled only while the editor is mounted, and
 * both changing tabs and closing the dialog go through it.
 */
function UserMemory({ guard }: { guard: RefObject<MemoryGuard | null> }) {
  const { t } = useTranslation();
  return (
    <>
      <p className="mb-5 text-muted-foreground text-sm leading-relaxed">{t("settings.memory.description")}</p>
      <MemoryEditor ref={guard} />
    </>
  );
}

/** The content of the settings dialog; it starts afresh each time the dialog opens. */
export default function SettingsBody({ memory }: { memory: RefObject<MemoryGuard | null> }) {
  const { t } = useTranslation();
  // Read only for the first value of current. A later change of configTab doesn't move a dialog
  // that is already open, and a wanted tab that isn't offered gives channels.
  const wanted = useAiConfigStore((state) => state.configTab);
  const [current, setCurrent] = useState<TabKey>(
    () => OFFERED.find(({ tab }) => tab.key === wanted)?.tab.key ?? "channels",
  );
  // Can be undefined if channels itself isn't offered; the header then shows the general title.
  const panel = OFFERED.find(({ tab }) => tab.key === current);
  // The tab changes only within the callback given to leave, so the guard can hold it back. This
  // needs the memory panel to stay mounted: with an empty ref the call is skipped and the tab
  // stays. Choosing the current tab asks nothing.
  const open = (tab: TabKey) => {
    if (tab !== current) memory.current?.leave(() => setCurrent(tab));
  };

  useEffect(() => {
    // What fails here is shown by the notice below.
    useAiSourceStore
      .getState()
      .hydrate()
      .catch(() => {});
  }, []);

  return (
    <div className="flex size-full flex-col">
      <SourcesNotice />
      {/* In a narrow window all of it scrolls together: beside the navigation there'd be no height left. */}
      <div className="flex min-h-0 flex-1 max-sm:flex-col max-sm:overflow-y-auto">
        <SettingsNavigation
          items={OFFERED.map(({ tab, icon }) => ({ key: tab.key, icon, label: tabLabel(tab) }))}
          current={current}
          onChange={open}
        />
        <section className="flex min-h-0 min-w-0 flex-1 flex-col max-sm:flex-none">
          <header className="flex min-h-[57px] shrink-0 items-center justify-between border-border border-b pr-4 pl-6 max-sm:sticky max-sm:top-0 max-sm:z-10 max-sm:bg-popover">
            <h2 className="font-semibold text-[15px]">{panel ? tabLabel(panel.tab) : t("config.title")}</h2>
            <DialogClose asChild>
              <IconButton icon={X} label={t("common.close")} className="text-muted-foreground" />
            </DialogClose>
          </header>
          {OFFERED.map(({ tab: { key }, render }) => {
            // The memory stays behind the other tabs, and is asked before anything of it can be lost. So does the storage:
            // counting it takes its time.
            if (key !== current && key !== "memory" && key !== "local-storage") return null;
            // The hidden attribute takes a kept panel out of view without unmounting it, so its
            // state lives on. The other panels start anew whenever their tab is opened.
            return (
              <div
                key={key}
                hidden={key !== current}
                className="min-h-0 flex-1 overflow-y-auto px-6 py-5 max-sm:flex-none max-sm:overflow-visible max-sm:px-4"
              >
                {render(open, memory, key === current)}
              </div>
            );
          })}
        </section>
      </div>
    </div>
  );
}

/** The choice of sources couldn't be read: until it can be, nothing is generated. */
function SourcesNotice() {
  // Goes by the store's error alone, so it disappears as soon as a retry or a recovery clears
  // that.
  const { t } = useTranslation();
  const error = useAiSourceStore((state) => state.error);
  if (!error) return null;
  // Makes a click handler of an action and turns its rejection into a message; otherwise a failed
  // retry would end as an unhandled rejection.
  const run = (action: () => Promise<void>) => () => {
    action().catch(() => notify("error", t("aiSources.preferencesFailed")));
  };
  return (
    <InlineNotice
      kind="error"
      className="m-3 shrink-0"
      action={
        <span className="flex flex-wrap gap-2">
          <Button variant="outline" size="sm" onClick={run(() => useAiSourceStore.getState().retry())}>
            {t("aiSources.retry")}
          </Button>
          <Button variant="outline" size="sm" onClick={run(recoverInterruptedImport)}>
            {t("aiSources.recover")}
          </Button>
        </span>
      }
    >
      {t("aiSources.preferencesFailed")}
    </InlineNotice>
  );
}
