import { useNodeTypeRegistryVersion } from "../project/model/node-registry.ts";

/** Starts the plug-ins beside the page; until then a node of a type that isn't known yet is just empty. */
export function startPlugins(): void {
  useNodeTypeRegistryVersion.setState({ isComplete: false });
  import("./start-plugins.ts")
    .then(({ loadInstalledPlugins }) => loadInstalledPlugins())
    .catch((error) => {
      console.error("[plugin]", error);
      useNodeTypeRegistryVersion.setState({ isComplete: true });
    });
}
