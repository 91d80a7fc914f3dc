import type { AiConfig, ChannelModel, ModelCapability, RemoteTaskScripts } from "../../types/ai-config.ts";
import { type MessageKey, translate } from "../../ui/i18n/runtime.ts";
import type { MediaAdapter, MediaModality, RemoteMediaAdapter } from "../adapters/contract.ts";
import { getMediaAdapter } from "../adapters/registry.ts";
import { getChannelModel, getCredentialMode } from "../config/model-config.ts";
import { capabilityOf, resolveRequestModelName, routeOfModel } from "../entry/generate-media.ts";
import { RequestError } from "../shared/errors.ts";
import { defaultTimeoutMinutes } from "./record.ts";

export interface ExecutionRequest {
  config: AiConfig;
  capability: ModelCapability;
  /** The first generation of a node, or one that replaces a result. */
  phase: "first" | "retry";
  /** A plug-in's node writes its results itself. */
  pluginHost?: boolean;
}

export type ExecutionPlan = Pick<ExecutionRequest, "capability" | "phase"> &
  (
    | { mode: "direct" }
    | { mode: "remote_task"; adapterId: string; adapterVersion: number; timeoutMinutes: number; remote?: undefined }
    | { mode: "remote_task"; remote: RemoteTaskScripts; adapterId?: undefined }
  );

const refuse = (key: MessageKey) => new RequestError(translate(key), { code: key });

function checkScripts(scripts: RemoteTaskScripts | undefined): RemoteTaskScripts {
  if (!scripts?.submitScript.trim() || !scripts.queryScript.trim()) {
    throw refuse("canvas.remoteTask.invalidScripts");
  }
  if (!(Number.isFinite(scripts.timeoutMinutes) && scripts.timeoutMinutes > 0)) {
    throw refuse("canvas.remoteTask.invalidTimeout");
  }
  return scripts;
}

/** What its owner wrote for a model holds, also when a rule knows the model's name. */
function ownPlan(model: ChannelModel | undefined): "direct" | RemoteTaskScripts | undefined {
  const { executionMode, remoteTask, script } = model ?? {};
  const isWritten = remoteTask?.submitScript.trim() || remoteTask?.queryScript.trim();
  if (executionMode === "remote_task" && isWritten) return checkScripts(remoteTask);
  return script?.trim() ? "direct" : undefined;
}

const isRemote = (adapter: MediaAdapter | undefined): adapter is RemoteMediaAdapter =>
  adapter?.execution === "remote_task";

/** Whether a generation answers at once or runs as a long task, and who asks for it. */
export function resolveExecutionMode(
  { config, capability, phase, pluginHost = false }: ExecutionRequest,
  getAdapter: typeof getMediaAdapter = getMediaAdapter,
): ExecutionPlan {
  const direct = { mode: "direct", capability, phase } as const;
  const isManaged = getCredentialMode(config, capability) === "lumavane";
  if (isManaged && pluginHost) throw new Error("managed_scripts_unsupported");
  if (isManaged || pluginHost || capability === "text") return direct;

  const modality: MediaModality = capability === "audio" ? "speech" : capability;
  const ref = resolveRequestModelName({ config, modality });
  const model = getChannelModel(config, ref);
  const own = ownPlan(model);
  if (own) return own === "direct" ? direct : { ...direct, mode: "remote_task", remote: own };
  const route = routeOfModel(config, ref);
  const adapter = getAdapter(route.adapterId);
  const fits = route.modality !== "text" && route.modality !== "unknown" && capabilityOf(route.modality) === capability;
  if (fits && route.execution === "remote_task" && isRemote(adapter) && adapter.version === route.adapterVersion) {
    const timeoutMinutes = defaultTimeoutMinutes(capability);
    return { ...direct, mode: "remote_task", adapterId: adapter.id, adapterVersion: adapter.version, timeoutMinutes };
  }
  if (model?.executionMode !== "remote_task") return direct;
  return { ...direct, mode: "remote_task", remote: checkScripts(model.remoteTask) };
}
