import { useNodeTypeRegistryVersion } from "../project/model/node-registry.ts";
import { notify } from "../ui/controls/notify.tsx";
import { translate } from "../ui/i18n/runtime.ts";
import { currentSource, fetchPluginSource, recordOf, startPlugin, withCacheBuster } from "./installed-plugins.ts";
import { loadPluginModule } from "./manifest.ts";
import { usePluginStore } from "./plugin-store.ts";
import { takeUnfinishedStarts } from "./start-marks.ts";

const INDEX = `${import.meta.env.BASE_URL}plugins/index.json`;

async function readIndex(): Promise<string[]> {
  try {
    const response = await fetch(INDEX);
    const paths: unknown = response.ok ? await response.json() : [];
    return Array.isArray(paths) ? paths.map(String) : [];
  } catch {
    return [];
  }
}

/** Enters the plug-ins that ship with the program. What was installed from elsewhere under such an id stays. */
export async function registerBuiltinPlugins(): Promise<void> {
  const discover = async (path: string) => {
    try {
      const source = await fetchPluginSource(withCacheBuster(path));
      return { ...recordOf(await loadPluginModule(source)), url: path, source };
    } catch (error) {
      console.error(`[plugin] Failed to discover local plugin: ${path}`, error);
      return null;
    }
  };
  // Each is put before the others: the list keeps the order of the index, whichever came first.
  for (const found of (await Promise.all((await readIndex()).map(discover))).toReversed()) {
    // As it is by now: the user may have switched it in the meantime.
    const { plugins, upsert } = usePluginStore.getState();
    const known = plugins.find(({ id }) => id === found?.id);
    if (found && (!known || known.local)) upsert({ ...found, enabled: known?.enabled ?? false, local: true });
  }
}

function switchOffWhatHung(): void {
  const { plugins, setEnabled } = usePluginStore.getState();
  for (const id of takeUnfinishedStarts()) {
    const plugin = plugins.find((one) => one.id === id);
    if (!plugin?.enabled) continue;
    setEnabled(id, false);
    notify("warning", translate("canvas.plugins.switchedOff", { name: plugin.name }), { duration: 0 });
  }
}

let hasBegun = false;

/** Starts every plug-in that is on, once for each page. */
export async function loadInstalledPlugins(): Promise<void> {
  if (hasBegun) return;
  hasBegun = true;
  useNodeTypeRegistryVersion.setState({ isComplete: false });
  try {
    await usePluginStore.persist.rehydrate();
    switchOffWhatHung();
    await registerBuiltinPlugins();
    const sources = usePluginStore
      .getState()
      .plugins.filter(({ enabled }) => enabled)
      .map((plugin) => ({ plugin, source: currentSource(plugin) }));
    // Menus list their nodes in the order in which they start: it mustn't depend on whose file came first.
    await Promise.allSettled(sources.map(({ source }) => source));
    const start = async ({ plugin, source }: (typeof sources)[number]) => {
      try {
        await startPlugin(plugin, source);
      } catch (error) {
        console.error(`[plugin] Failed to load: ${plugin.id}`, error);
      }
    };
    await Promise.all(sources.map(start));
  } finally {
    useNodeTypeRegistryVersion.setState({ isComplete: true });
  }
}
