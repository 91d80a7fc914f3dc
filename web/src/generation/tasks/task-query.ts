/*
 * Turns a stored task into a function that asks for its state, or into a note of what is missing.
 * A task with a script snapshot is asked for through that script, any other through the adapter
 * that it names, in exactly its version. Either way the configuration is rebuilt from the task and
 * today's settings. What is missing is returned and not thrown: the task's run tells the two apart
 * by typeof, shows the task as waiting and prepares anew at its next look.
 */
import type { AiConfig, CredentialMode } from "../../types/ai-config.ts";
import type { RemoteMediaTask, RemoteMediaTaskPhase } from "../../types/remote-task.ts";
import type { AdapterQueryContext, MediaAdapter, RemoteMediaAdapter, RemoteQueryResult } from "../adapters/contract.ts";
import { currentAccountId } from "../sources/account-store.ts";
import { MANAGED_CHANNEL } from "../sources/managed-catalog.ts";
import { queryWithScript } from "./script-tasks.ts";
import type { TaskServices } from "./services.ts";

/** Asks the service for the task, as often as called. */
export type TaskQuery = (
  signal: AbortSignal,
  onPhase: (phase: RemoteMediaTaskPhase) => Promise<void>,
) => Promise<RemoteQueryResult>;

/** What has to come back before the service can be asked. */
export interface MissingConfiguration {
  /**
   * Left out when the configuration can't be rebuilt; set when the adapter is missing or has
   * another version.
   */
  error?: string;
}

const MODEL_FIELDS = { image: "imageModel", video: "videoModel", audio: "audioModel" } as const;

/** A task stays where it was ordered, whatever the user has chosen since. */
const paidBy = (config: AiConfig, { capability }: RemoteMediaTask, mode: CredentialMode) => ({
  ...config,
  credentialMode: mode,
  credentialModes: { ...config.credentialModes, [capability]: mode },
});

/** The configuration of the submission, with the key and format that its channel has now. */
export function resumedConfig(config: AiConfig, task: RemoteMediaTask): AiConfig | undefined {
  if (task.channelId === MANAGED_CHANNEL) {
    const user = currentAccountId();
    // The first check is needed: signed out, a task without an account id would otherwise compare
    // undefined with undefined and pass.
    const isOwner = user !== undefined && user === (task.accountId ?? user);
    const isThere = isOwner && window.lumavane?.managedModels;
    return isThere ? { ...paidBy(config, task, "lumavane"), model: task.modelName, channels: [] } : undefined;
  }
  const { channels } = config;
  const own = channels.find(({ id }) => id === task.channelId);
  // Who deletes a provider and adds it anew has paid at the same address.
  const channel = own ?? channels.find(({ baseUrl }) => baseUrl === task.baseUrlSnapshot);
  // A channel found by its id but with a blank key ends the search: no other one at the same
  // address is tried.
  if (!channel?.apiKey.trim()) return undefined;
  // The order matters: what the task has kept overwrites the user's present choice, so a channel
  // that has moved since is still asked at its old address.
  return {
    ...paidBy(config, task, "byok"),
    channelMode: "remote",
    baseUrl: task.baseUrlSnapshot,
    apiKey: channel.apiKey,
    apiFormat: channel.apiFormat,
    model: task.modelName,
    [MODEL_FIELDS[task.capability]]: task.modelName,
    ...(task.capability === "audio" && task.outputFormat && { audioFormat: task.outputFormat }),
  };
}

function findAdapter(
  getAdapter: TaskServices["getAdapter"],
  { adapterId, adapterVersion }: RemoteMediaTask,
): RemoteMediaAdapter | MissingConfiguration {
  const adapter: MediaAdapter | undefined = getAdapter(adapterId);
  if (adapter?.execution !== "remote_task") return { error: `Remote media task adapter ${adapterId} is unavailable` };
  // A newer version is refused like an older one.
  if (adapter.version === adapterVersion) return adapter;
  return { error: `Remote media task adapter version ${adapterVersion} is unavailable for ${adapterId}` };
}

export function prepareQuery(
  { getAdapter, config: currentConfig }: Pick<TaskServices, "getAdapter" | "config">,
  task: RemoteMediaTask,
  taskId: string,
): TaskQuery | MissingConfiguration {
  const { queryScriptSnapshot: script, capability, channelId, recoveryRequested: recover = false } = task;
  const adapter = script === undefined ? findAdapter(getAdapter, task) : undefined;
  // Only an adapter has a query; without one this is the note of what is missing. A scripted task
  // has neither and goes on.
  if (adapter && !("query" in adapter)) return adapter;
  const config = resumedConfig(currentConfig(), task);
  if (!config) return {};
  // The configuration is fixed by now: a key changed later counts only once the query is prepared
  // again.
  return (signal, onPhase) => {
    if (!adapter) return queryWithScript(capability, script ?? "", { config, taskId, signal });
    const context: AdapterQueryContext = {
      config,
      channelId,
      taskId,
      signal,
      onPhase,
      recover,
      prompt: "",
      images: [],
      params: {},
    };
    // An adapter that can't recover is asked in the ordinary way, with the recover flag still set
    // in its context.
    return recover && adapter.recover ? adapter.recover(context) : adapter.query(context);
  };
}
