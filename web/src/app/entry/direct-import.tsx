/*
 * Reads a base URL and a key from the page's address, asks the user about them and writes them to
 * the settings. Taking and asking are two steps with a shared variable between them: the first
 * must run early and cleans the address at once, the second needs the dialog to be on screen.
 * Nothing is written before the user confirms.
 */
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { completeBaseUrl, normalizeChannel } from "../../generation/config/channels.ts";
import { confirm } from "../../ui/controls/confirm.tsx";
import { notify } from "../../ui/controls/notify.tsx";
import { translate } from "../../ui/i18n/runtime.ts";

interface DirectConnection {
  baseUrl: string;
  apiKey: string;
}

const PARAMETERS = ["baseUrl", "baseurl", "apiKey", "apikey"];

/** The connection that a page's address may bring. It is asked about at most once in the page's life. */
export function createDirectImport() {
  let waiting: DirectConnection | null = null;
  let asked = false;
  return {
    /**
     * Takes the connection out of the address. Runs before anything that reads or reports addresses, because the
     * address may carry a key.
     */
    take() {
      const query = new URLSearchParams(location.search);
      // An address without these parameters isn't rewritten at all.
      if (!PARAMETERS.some((name) => query.has(name))) return;
      // The first spelling with a value wins; an empty one counts as missing, so
      // "?apiKey=&apikey=k" gives "k".
      const read = (...names: string[]) => names.map((name) => query.get(name)).find(Boolean) ?? "";
      const found = { baseUrl: completeBaseUrl(read("baseUrl", "baseurl")), apiKey: read("apiKey", "apikey") };
      for (const name of PARAMETERS) query.delete(name);
      const rest = query.toString();
      history.replaceState(history.state, "", `${location.pathname}${rest && `?${rest}`}${location.hash}`);
      if (found.baseUrl || found.apiKey) waiting = found;
    },
    async ask() {
      const connection = waiting;
      if (!connection || asked) return;
      // Before the question: development runs effects twice.
      asked = true;
      const confirmed = await confirm({
        title: translate("directImport.title"),
        description: <Description {...connection} />,
        confirmText: translate("directImport.confirm"),
      });
      if (!confirmed) return;
      applyDirectConnection(connection);
      useAiConfigStore.getState().openConfigDialog(false);
      notify("success", translate("config.importedDirectConfig"));
    },
  };
}
export const directImport = createDirectImport();

/**
 * Merges into the first channel or makes one; the other channels keep their place. The store is
 * read only now, so changes made while the question was open are kept.
 */
function applyDirectConnection({ baseUrl, apiKey }: DirectConnection) {
  const { config, updateConfig } = useAiConfigStore.getState();
  // Holds only what the address brought. An empty value here would wipe the channel's own URL or
  // key.
  const given = { ...(baseUrl && { baseUrl }), ...(apiKey && { apiKey }) };
  const [first, ...others] = config.channels;
  const channel = first
    ? { ...first, ...given }
    : normalizeChannel({ id: "default", name: translate("config.channels.defaultName"), ...given });
  updateConfig("channels", [channel, ...others]);
  if (baseUrl) updateConfig("baseUrl", baseUrl);
  if (apiKey) updateConfig("apiKey", apiKey);
}

const Description = ({ baseUrl, apiKey }: DirectConnection) =>
  baseUrl ? (
    <>
      {translate("directImport.baseUrl")}
      <code className="my-2 block break-all rounded-lg bg-item-hover px-3 py-2 text-foreground text-xs">{baseUrl}</code>
      {apiKey && translate("directImport.keyIncluded")}
    </>
  ) : (
    translate("directImport.keyOnly")
  );
