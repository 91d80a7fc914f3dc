/*
 * Decides whether a generation is answered directly or runs as a remote task, and whether an
 * adapter or the model's own scripts carry that task out. What the user's plan pays for is settled
 * first and looks at no scripts. Otherwise the scripts written for the model win over the route
 * known for its name, and the route's adapter comes next. A model marked as remote that has
 * neither is refused with a RequestError instead of being asked directly.
 */
import type { AiConfig, ChannelModel, ModelCapability, RemoteTaskScripts } from "../../types/ai-config.ts";
import { type MessageKey, translate } from "../../ui/i18n/runtime.ts";
import type { MediaAdapter, MediaModality, RemoteMediaAdapter } from "../adapters/contract.ts";
import { getMediaAdapter } from "../adapters/registry.ts";
import { getChannelModel, usesPlan } from "../config/model-config.ts";
import { capabilityOf, resolveRequestModelName, routeOfModel } from "../entry/generate-media.ts";
import { RequestError } from "../shared/errors.ts";
import { chooseManagedModel } from "../sources/managed-catalog.ts";
import { defaultTimeoutMinutes } from "./record.ts";

export interface ExecutionRequest {
  config: AiConfig;
  capability: ModelCapability;
  /** The first generation of a node, or one that replaces a result. */
  phase: "first" | "retry";
  /** A plug-in's node writes its results itself. */
  pluginHost?: boolean;
}

/**
 * The undefined fields let a caller read adapterId or remote without narrowing first, and keep one
 * plan from carrying both.
 */
export type ExecutionPlan = Pick<ExecutionRequest, "capability" | "phase"> &
  (
    | { mode: "direct" }
    | { mode: "remote_task"; adapterId: string; adapterVersion: number; timeoutMinutes: number; remote?: undefined }
    | { mode: "remote_task"; remote: RemoteTaskScripts; adapterId?: undefined }
  );

const refuse = (key: MessageKey) => new RequestError(translate(key), { code: key });

/**
 * Returns the scripts unchanged or throws. Missing or blank scripts are reported before a bad
 * timeout, and a timeout of zero, below zero, NaN or Infinity is refused.
 */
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
  // One filled script is enough to count as written, so a half-filled pair is refused by
  // checkScripts and doesn't silently give way to an adapter.
  const isWritten = remoteTask?.submitScript.trim() || remoteTask?.queryScript.trim();
  if (executionMode === "remote_task" && isWritten) return checkScripts(remoteTask);
  // A model marked as remote with two blank scripts gets here as well, and its single script then
  // makes it direct.
  return script?.trim() ? "direct" : undefined;
}

const isRemote = (adapter: MediaAdapter | undefined): adapter is RemoteMediaAdapter =>
  adapter?.execution === "remote_task";

/** Who makes what the user's plan pays for, when that takes its time. */
function planAdapter({ config, capability }: ExecutionRequest): string | undefined {
  if (capability === "video") return "openai.video";
  const isLong = chooseManagedModel(config, capability, config.model)?.execution === "remote_task";
  return capability === "image" && isLong ? "lumavane.managed-image" : undefined;
}

/** Whether a generation answers at once or runs as a long task, and who asks for it. */
export function resolveExecutionMode(
  request: ExecutionRequest,
  getAdapter: typeof getMediaAdapter = getMediaAdapter,
): ExecutionPlan {
  const { config, capability, phase, pluginHost = false } = request;
  // Remote plans spread this and set mode after it, so the later value replaces "direct".
  const direct = { mode: "direct", capability, phase } as const;
  if (usesPlan(config, capability)) {
    if (pluginHost) {
      throw new RequestError(translate("config.managed.pluginUnsupported"), { code: "managed_scripts_unsupported" });
    }
    const adapterId = planAdapter(request);
    // Audio ends here too, because planAdapter names an adapter for video and for long-running
    // images alone.
    if (!adapterId || capability === "text") return direct;
    const timeoutMinutes = defaultTimeoutMinutes(capability);
    return { ...direct, mode: "remote_task", adapterId, adapterVersion: 1, timeoutMinutes };
  }
  if (pluginHost || capability === "text") return direct;

  const modality: MediaModality = capability === "audio" ? "speech" : capability;
  const ref = resolveRequestModelName({ config, modality });
  const model = getChannelModel(config, ref);
  const own = ownPlan(model);
  if (own) return own === "direct" ? direct : { ...direct, mode: "remote_task", remote: own };
  const route = routeOfModel(config, ref);
  const adapter = getAdapter(route.adapterId);
  const fits = route.modality !== "text" && route.modality !== "unknown" && capabilityOf(route.modality) === capability;
  // An adapter of another version than the route names isn't used, and the decision falls through
  // to the model's execution mode.
  if (fits && route.execution === "remote_task" && isRemote(adapter) && adapter.version === route.adapterVersion) {
    const timeoutMinutes = defaultTimeoutMinutes(capability);
    return { ...direct, mode: "remote_task", adapterId: adapter.id, adapterVersion: adapter.version, timeoutMinutes };
  }
  if (model?.executionMode !== "remote_task") return direct;
  // ownPlan has settled the cases with a filled script, so both are blank here and checkScripts
  // throws.
  return { ...direct, mode: "remote_task", remote: checkScripts(model.remoteTask) };
}
