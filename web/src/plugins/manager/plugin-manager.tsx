import { Puzzle, RefreshCw } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { create } from "zustand";
import { usePluginManager } from "../../canvas/open/plugin-manager.ts";
import { messageOf } from "../../lib/message-of.ts";
import { Button } from "../../ui/controls/button.tsx";
import { cn } from "../../ui/controls/cn.ts";
import { Dialog, DialogContent, DialogDescription, DialogTitle } from "../../ui/controls/dialog.tsx";
import { EmptyState } from "../../ui/controls/empty-state.tsx";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { Input } from "../../ui/controls/input.tsx";
import { DIALOG_WIDTHS } from "../../ui/controls/layers.ts";
import { notify } from "../../ui/controls/notify.tsx";
import { Tabs, TabsContent, TabsList, TabsTrigger } from "../../ui/controls/tabs.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { installPluginFromUrl } from "../installed-plugins.ts";
import { usePluginStore } from "../plugin-store.ts";
import { PluginRow } from "./plugin-row.tsx";
import { fetchPluginRegistry, PLUGIN_REGISTRY_URL, type RegistryPlugin } from "./registry.ts";

interface Offer {
  plugins: RegistryPlugin[];
  isLoading: boolean;
  error: string;
}
/** Stays when the dialog closes: the registry is asked once, or when the user wants it. */
const useOffer = create<Offer>()(() => ({ plugins: [], isLoading: false, error: "" }));

async function loadOffer(): Promise<void> {
  useOffer.setState({ isLoading: true, error: "" });
  try {
    useOffer.setState({ plugins: await fetchPluginRegistry() });
  } catch (error) {
    useOffer.setState({ error: messageOf(error) });
  } finally {
    useOffer.setState({ isLoading: false });
  }
}

const List = ({ children }: { children: ReactNode }) => (
  <ul className="-mx-2 max-h-[46vh] overflow-y-auto">{children}</ul>
);

function OfficialTab() {
  const { t } = useTranslation();
  const { plugins, isLoading, error } = useOffer();
  const installed = usePluginStore((state) => state.plugins);
  useEffect(() => {
    const { plugins: known, isLoading: isAsked, error: failure } = useOffer.getState();
    if (known.length === 0 && !isAsked && !failure) void loadOffer();
  }, []);
  return (
    <>
      <div className="mb-2 flex items-center justify-between gap-2 text-muted-foreground text-xs">
        {t("canvas.plugins.officialDescription")}
        <Button variant="ghost" size="sm" disabled={isLoading} onClick={() => void loadOffer()}>
          <RefreshCw className={cn(isLoading && "animate-spin")} aria-hidden />
          {t("canvas.plugins.refresh")}
        </Button>
      </div>
      {error && <InlineNotice kind="error">{t("canvas.plugins.loadFailed", { error })}</InlineNotice>}
      {!error && plugins.length === 0 && (
        <EmptyState
          icon={Puzzle}
          description={t(isLoading ? "canvas.plugins.loadingOfficial" : "canvas.plugins.noOfficial")}
        />
      )}
      <List>
        {plugins.map((offered) => (
          <PluginRow key={offered.id} offered={offered} installed={installed.find(({ id }) => id === offered.id)} />
        ))}
      </List>
    </>
  );
}

/** What was typed is still there after a look at another tab, or at the canvas. */
const useTyped = create(() => ({ address: "", isBusy: false }));

function ByAddressTab() {
  const { t } = useTranslation();
  const { address, isBusy } = useTyped();
  const installed = usePluginStore((state) => state.plugins).filter(({ local, official }) => !local && !official);
  const install = async () => {
    const url = address.trim();
    if (!url || isBusy) return;
    useTyped.setState({ isBusy: true });
    try {
      const { id, name } = await installPluginFromUrl(url);
      notify("success", t("canvas.plugins.installedPlugin", { name: name || id }));
      useTyped.setState((now) => (now.address === address ? { address: "" } : now));
    } catch (error) {
      notify("error", t("canvas.plugins.installFailed", { error: messageOf(error) }));
    } finally {
      useTyped.setState({ isBusy: false });
    }
  };
  return (
    <>
      <form
        className="mb-2 flex gap-2"
        onSubmit={(event) => {
          event.preventDefault();
          void install();
        }}
      >
        <Input
          type="search"
          aria-label={t("canvas.plugins.urlPlaceholder")}
          placeholder={t("canvas.plugins.urlPlaceholder")}
          value={address}
          onChange={(event) => useTyped.setState({ address: event.target.value })}
        />
        <Button type="submit" loading={isBusy}>
          {t("canvas.plugins.install")}
        </Button>
      </form>
      {installed.length === 0 && <EmptyState icon={Puzzle} description={t("canvas.plugins.noThirdParty")} />}
      <List>
        {installed.map((plugin) => (
          <PluginRow key={plugin.id} installed={plugin} />
        ))}
      </List>
    </>
  );
}

function ManagerBody() {
  const { t } = useTranslation();
  const local = usePluginStore((state) => state.plugins).filter((plugin) => plugin.local);
  const first = PLUGIN_REGISTRY_URL ? "official" : local.length > 0 ? "local" : "address";
  const [tab, setTab] = useState(first);
  return (
    <Tabs value={tab} onValueChange={setTab}>
      <TabsList>
        {PLUGIN_REGISTRY_URL && <TabsTrigger value="official">{t("canvas.plugins.official")}</TabsTrigger>}
        {local.length > 0 && <TabsTrigger value="local">{t("canvas.plugins.local")}</TabsTrigger>}
        <TabsTrigger value="address">{t("canvas.plugins.thirdParty")}</TabsTrigger>
      </TabsList>
      <TabsContent value="official">
        <OfficialTab />
      </TabsContent>
      <TabsContent value="local">
        <List>
          {local.map((plugin) => (
            <PluginRow key={plugin.id} installed={plugin} />
          ))}
        </List>
      </TabsContent>
      <TabsContent value="address">
        <ByAddressTab />
      </TabsContent>
    </Tabs>
  );
}

/** Installs, switches, updates and removes the plug-ins that bring node types. */
export default function PluginManager() {
  const { t } = useTranslation();
  const isOpen = usePluginManager((state) => state.isOpen);
  return (
    <Dialog open={isOpen} onOpenChange={(open) => usePluginManager.setState({ isOpen: open })}>
      <DialogContent
        data-canvas-shortcuts-ignore
        className="sm:max-w-none"
        style={{ width: `min(${DIALOG_WIDTHS.md}px, calc(100vw - 2rem))` }}
      >
        <DialogTitle>{t("canvas.plugins.title")}</DialogTitle>
        <DialogDescription className="sr-only">{t("canvas.plugins.warning")}</DialogDescription>
        <InlineNotice kind="warning">{t("canvas.plugins.warning")}</InlineNotice>
        <ManagerBody />
      </DialogContent>
    </Dialog>
  );
}
