import { useNodeTypeRegistryVersion } from "../project/model/node-registry.ts";
import { notify } from "../ui/controls/notify.tsx";
import { translate } from "../ui/i18n/runtime.ts";
import { fetchPluginSource, recordOf, startPlugin, withCacheBuster } from "./installed-plugins.ts";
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
      const record = recordOf(await loadPluginModule(source));
      // As it is by now: the user may have switched it in the meantime.
      const { plugins, upsert } = usePluginStore.getState();
      const known = plugins.find(({ id }) => id === record.id);
      if (known && !known.local) return;
      upsert({ ...record, url: path, source, enabled: known?.enabled ?? false, local: true });
    } catch (error) {
      console.error(`[plugin] Failed to discover local plugin: ${path}`, error);
    }
  };
  await Promise.all((await readIndex()).map(discover));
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
    const start = async (plugin: Parameters<typeof startPlugin>[0]) => {
      try {
        await startPlugin(plugin);
      } catch (error) {
        console.error(`[plugin] Failed to load: ${plugin.id}`, error);
      }
    };
    await Promise.all(
      usePluginStore
        .getState()
        .plugins.filter(({ enabled }) => enabled)
        .map(start),
    );
  } finally {
    useNodeTypeRegistryVersion.setState({ isComplete: true });
  }
}
