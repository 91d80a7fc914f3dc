/*
 * Draws the dialog in which plug-ins are offered, installed by address and listed. Two hooks hold
 * what must outlive the dialog's content, the registry's offer and the typed address, and
 * PluginManager calls them above the dialog and hands their results down to the tabs. The
 * installed plug-ins come straight from the plug-in store, so a finished install appears in the
 * lists by itself. Each list shows its plug-ins through PluginRow.
 */
import { Puzzle, RefreshCw } from "lucide-react";
import { type ReactNode, useEffect, useEffectEvent, useState } from "react";
import { usePluginManager } from "../../canvas/open/plugin-manager.ts";
import { messageOf } from "../../lib/message-of.ts";
import { Button } from "../../ui/controls/button.tsx";
import { cn } from "../../ui/controls/cn.ts";
import { Dialog, DialogContent, DialogDescription, DialogTitle, focusDialog } from "../../ui/controls/dialog.tsx";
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

/** What the registry offers. It is asked once, or when the user wants it. */
function useOffer() {
  // One object, so that the list, the loading mark and the error change together. An empty error
  // means that there is none.
  const [offer, setOffer] = useState({ plugins: [] as RegistryPlugin[], isLoading: false, error: "" });
  const load = async () => {
    // Clears the last error but keeps the plug-ins, so the list stays in sight during a refresh.
    setOffer((now) => ({ ...now, isLoading: true, error: "" }));
    try {
      const plugins = await fetchPluginRegistry();
      setOffer({ plugins, isLoading: false, error: "" });
    } catch (error) {
      // A failed refresh leaves the plug-ins that were loaded before; the message then stands
      // above the old list.
      setOffer((now) => ({ ...now, isLoading: false, error: messageOf(error) }));
    }
  };
  return { ...offer, load };
}

/** Installs what is at the address that was typed. */
function useInstall() {
  const { t } = useTranslation();
  const [address, setAddress] = useState("");
  const [isBusy, setBusy] = useState(false);
  // Takes the address through trimming, loading and activation. Each outcome ends in a notice, so
  // the promise does not reject for a failed install and callers can ignore it.
  const install = async () => {
    const url = address.trim();
    // A form can be sent again with the Enter key while an install runs; this lets only one run at
    // a time.
    if (!url || isBusy) return;
    setBusy(true);
    try {
      const { id, name } = await installPluginFromUrl(url);
      notify("success", t("canvas.plugins.installedPlugin", { name: name || id }));
      // Here `address` is the text from when the install began. If the user has typed another
      // meanwhile, that text stays; after a failure the field is left as it was, to be corrected.
      setAddress((now) => (now === address ? "" : now));
    } catch (error) {
      notify("error", t("canvas.plugins.installFailed", { error: messageOf(error) }));
    } finally {
      // Runs after success and failure alike, or the button would stay busy for good.
      setBusy(false);
    }
  };
  return { address, setAddress, isBusy, install };
}

const List = ({ children }: { children: ReactNode }) => (
  <ul className="-mx-2 max-h-[46vh] overflow-y-auto">{children}</ul>
);

/**
 * Shows the offer and matches each entry by id with the installed plug-ins, so a row knows whether
 * its plug-in is already there; for one that is not, `installed` is undefined.
 */
function OfficialTab({ plugins, isLoading, error, load }: ReturnType<typeof useOffer>) {
  const { t } = useTranslation();
  const installed = usePluginStore((state) => state.plugins);
  // An effect event, so it reads the values of the latest render without being a dependency. It
  // asks only when there is no list, no running request and no error: after a failure the user has
  // to press refresh.
  const loadFirst = useEffectEvent(() => {
    if (plugins.length === 0 && !isLoading && !error) void load();
  });
  // Runs when the tab is mounted and not after each change. Mounted again with a list still held
  // above, it asks for nothing.
  useEffect(() => loadFirst(), []);
  return (
    <>
      <div className="mb-2 flex items-center justify-between gap-2 text-muted-foreground text-xs">
        {t("canvas.plugins.officialDescription")}
        <Button variant="ghost" size="sm" disabled={isLoading} onClick={() => void load()}>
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

/**
 * Offers the field for an address and lists what came from one. The text and the busy state belong
 * to the caller, so switching tabs loses neither.
 */
function ByAddressTab({ address, setAddress, isBusy, install }: ReturnType<typeof useInstall>) {
  const { t } = useTranslation();
  // Filtered after the store is read, not in the selector: a selector that returns a new array
  // each time would look changed at every read. Local and official plug-ins are left out, as they
  // have tabs of their own.
  const installed = usePluginStore((state) => state.plugins).filter(({ local, official }) => !local && !official);
  return (
    <>
      <form
        className="mb-2 flex gap-2"
        onSubmit={(event) => {
          // Without this the browser would send the form itself and load the page anew.
          event.preventDefault();
          void install();
        }}
      >
        <Input
          type="search"
          aria-label={t("canvas.plugins.urlPlaceholder")}
          placeholder={t("canvas.plugins.urlPlaceholder")}
          value={address}
          onChange={(event) => setAddress(event.target.value)}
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

/**
 * Chooses which tabs there are: the official one needs a registry address, the local one at least
 * one local plug-in, and the one for addresses is always there.
 */
function ManagerBody({
  offer,
  byAddress,
}: {
  offer: ReturnType<typeof useOffer>;
  byAddress: ReturnType<typeof useInstall>;
}) {
  const { t } = useTranslation();
  const local = usePluginStore((state) => state.plugins).filter((plugin) => plugin.local);
  // The first tab that exists, in the order in which they are shown. With no registry and two
  // local plug-ins it is "local"; with neither it is "address".
  const first = PLUGIN_REGISTRY_URL ? "official" : local.length > 0 ? "local" : "address";
  // Takes `first` only on the first render, so a later change in the installed plug-ins doesn't
  // move the user to another tab.
  const [tab, setTab] = useState(first);
  return (
    <Tabs value={tab} onValueChange={setTab}>
      <TabsList>
        {PLUGIN_REGISTRY_URL && <TabsTrigger value="official">{t("canvas.plugins.official")}</TabsTrigger>}
        {local.length > 0 && <TabsTrigger value="local">{t("canvas.plugins.local")}</TabsTrigger>}
        <TabsTrigger value="address">{t("canvas.plugins.thirdParty")}</TabsTrigger>
      </TabsList>
      <TabsContent value="official">
        <OfficialTab {...offer} />
      </TabsContent>
      <TabsContent value="local">
        <List>
          {local.map((plugin) => (
            <PluginRow key={plugin.id} installed={plugin} />
          ))}
        </List>
      </TabsContent>
      <TabsContent value="address">
        <ByAddressTab {...byAddress} />
      </TabsContent>
    </Tabs>
  );
}

/** Installs, switches, updates and removes the plug-ins that bring node types. */
export default function PluginManager() {
  const { t } = useTranslation();
  // Whether it is open lies in a store of its own, so code outside this component can open it;
  // closing writes to the same place.
  const isOpen = usePluginManager((state) => state.isOpen);
  // Both stay when the dialog closes, until the user leaves the canvases.
  const offer = useOffer();
  // Called here and not in the tab, so an install goes on when the dialog is closed and its button
  // is still busy when the dialog opens again.
  const byAddress = useInstall();
  return (
    <Dialog open={isOpen} onOpenChange={(open) => usePluginManager.setState({ isOpen: open })}>
      <DialogContent
        data-canvas-shortcuts-ignore
        className="sm:max-w-none"
        style={{ width: `min(${DIALOG_WIDTHS.md}px, calc(100vw - 2rem))` }}
        onOpenAutoFocus={focusDialog}
      >
        <DialogTitle>{t("canvas.plugins.title")}</DialogTitle>
        <DialogDescription className="sr-only">{t("canvas.plugins.warning")}</DialogDescription>
        <InlineNotice kind="warning">{t("canvas.plugins.warning")}</InlineNotice>
        <ManagerBody offer={offer} byAddress={byAddress} />
      </DialogContent>
    </Dialog>
  );
}
