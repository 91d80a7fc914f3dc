import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { normalizeChannel } from "../../generation/config/channels.ts";
import { translate } from "../i18n/runtime.ts";
import { confirm } from "../ui/confirm.tsx";
import { notify } from "../ui/notify.tsx";

export interface DirectConnection {
  baseUrl: string;
  apiKey: string;
}

const PARAMETERS = ["baseUrl", "baseurl", "apiKey", "apikey"];
let waiting: DirectConnection | null = null;
let taken = false;

/**
 * Takes the connection out of the page's address. Runs before anything that reads or reports addresses, because
 * the address may carry a key.
 */
export function takeDirectConnection(): void {
  const query = new URLSearchParams(location.search);
  const read = (...names: string[]) => names.map((name) => query.get(name)).find(Boolean) ?? "";
  const found = { baseUrl: read("baseUrl", "baseurl"), apiKey: read("apiKey", "apikey") };
  if (!PARAMETERS.some((name) => query.has(name))) return;
  for (const name of PARAMETERS) query.delete(name);
  const rest = query.toString();
  history.replaceState(history.state, "", `${location.pathname}${rest && `?${rest}`}${location.hash}`);
  if (!taken && (found.baseUrl || found.apiKey)) waiting = found;
}

/** Asks whether to use the connection that the address brought; at most once in a page's life. */
export async function importDirectConnection(): Promise<void> {
  const connection = waiting;
  if (!connection || taken) return;
  taken = true;
  waiting = null;
  const confirmed = await confirm({
    title: translate("directImport.title"),
    description: <Description {...connection} />,
    confirmText: translate("directImport.confirm"),
  });
  if (!confirmed) return;
  applyDirectConnection(connection);
  useAiConfigStore.getState().openConfigDialog(false);
  notify("success", translate("config.importedDirectConfig"));
}

function applyDirectConnection({ baseUrl, apiKey }: DirectConnection) {
  const { config, updateConfig } = useAiConfigStore.getState();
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
