/*
 * Shows a button that loads the HiAPI model catalogue again and tells the outcome as a notice. The
 * component holds only a copy of the catalogue kept by the adapter: it is read at the first
 * render, after the load on mount and after each press.
 */
import { RefreshCw } from "lucide-react";
import { useEffect, useState } from "react";
import { getHiapiCatalog, loadHiapiCatalog } from "../../../generation/adapters/hiapi/catalog.ts";
import { Button } from "../../../ui/controls/button.tsx";
import { notify } from "../../../ui/controls/notify.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";

/** Fetches the list that the service's pictures and films are fitted to. */
export function HiapiCatalogButton() {
  const { t } = useTranslation();
  const [catalog, setCatalog] = useState(getHiapiCatalog);
  const [loading, setLoading] = useState(false);

  useEffect(() => {
    // Cleared on unmount, so that a load which ends later sets no state.
    let shown = true;
    void loadHiapiCatalog().then(() => shown && setCatalog(getHiapiCatalog()));
    return () => {
      shown = false;
    };
  }, []);

  const refresh = async () => {
    // Must be read before the forced load, as success is judged by identity: only a list that is
    // another object counts as refreshed.
    const before = getHiapiCatalog();
    setLoading(true);
    const loaded = await loadHiapiCatalog({ force: true });
    setLoading(false);
    setCatalog(getHiapiCatalog());
    // A refresh that failed answers with the list that was there.
    if (loaded && loaded !== before) notify("success", t("config.channelEditor.catalogRefreshed"));
    else notify("warning", t("config.channelEditor.catalogFailed"));
  };

  return (
    <Button variant="outline" loading={loading} onClick={() => void refresh()}>
      <RefreshCw aria-hidden />
      {t(catalog ? "config.channelEditor.refreshCatalog" : "config.channelEditor.loadCatalog")}
    </Button>
  );
}
