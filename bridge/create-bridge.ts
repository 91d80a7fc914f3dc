import {
  ACCOUNT_CHANNELS,
  AGENT_MEMORY_CHANNELS,
  APP_RELEASE_CHANNELS,
  CHATGPT_CHANNELS,
  LIBRARY_ASSET_CHANNELS,
  MANAGED_MODEL_CHANNELS,
  PROJECT_ASSET_CHANNELS,
  SKILL_CHANNELS,
  TASK_COUNT_CHANNEL,
  WORKSPACE_CHANNELS,
} from "#lib/desktop/channels.ts";
import type {
  AccountBridge,
  AgentMemoryBridge,
  AppReleaseBridge,
  ChatGptBridge,
  LibraryAssetsBridge,
  LumavaneBridge,
  ManagedModelsBridge,
  ProjectAssetsBridge,
  SkillsBridge,
} from "#lib/desktop/types.ts";
import { createAgentBridge } from "./agent.ts";
import { type Calls, createCalls } from "./calls.ts";
import * as guards from "./guards.ts";
import type { BridgeTransport } from "./transport/types.ts";

/** The object `window.lumavane`. It keeps nothing of the program: each method is one message to the host. */
export function createBridge(transport: BridgeTransport): LumavaneBridge {
  const calls = createCalls(transport);
  const { platform, runtimeConfig } = transport.environment;
  return {
    ...(runtimeConfig.LUMAVANE_CLOUD_URL
      ? { account: createAccountBridge(calls), managedModels: createManagedModelsBridge(calls) }
      : {}),
    appRelease: createAppReleaseBridge(calls),
    chatgpt: createChatGptBridge(calls),
    agent: createAgentBridge(transport, calls),
    skills: createSkillsBridge(calls),
    agentMemory: createAgentMemoryBridge(calls),
    tasks: { setActiveCount: (count) => transport.send(TASK_COUNT_CHANNEL, count) },
    projectAssets: createProjectAssetsBridge(calls),
    libraryAssets: createLibraryAssetsBridge(calls),
    platform,
  };
}

const createAccountBridge = ({ call, subscribe }: Calls): AccountBridge => ({
  getState: call(ACCOUNT_CHANNELS.getState, 0, guards.assertTokenFreeAccountState),
  signIn: call(ACCOUNT_CHANNELS.signIn, 0),
  retrySignIn: call(ACCOUNT_CHANNELS.retrySignIn, 0),
  cancelSignIn: call(ACCOUNT_CHANNELS.cancelSignIn, 0),
  signOut: call(ACCOUNT_CHANNELS.signOut, 0),
  refresh: call(ACCOUNT_CHANNELS.refresh, 0),
  openAccountPage: call(ACCOUNT_CHANNELS.openAccountPage, 0),
  getReferralInfo: call(ACCOUNT_CHANNELS.getReferralInfo, 0, guards.assertReferralInfo),
  onChanged: subscribe(ACCOUNT_CHANNELS.changed, guards.assertTokenFreeAccountState),
});

const createAppReleaseBridge = ({ call, subscribe }: Calls): AppReleaseBridge => ({
  getState: call(APP_RELEASE_CHANNELS.getState, 0, guards.assertAppReleaseState),
  refresh: call(APP_RELEASE_CHANNELS.refresh, 0, guards.assertAppReleaseState),
  openDownload: call(APP_RELEASE_CHANNELS.openDownload, 0),
  onChanged: subscribe(APP_RELEASE_CHANNELS.changed, guards.assertAppReleaseState),
});

const createManagedModelsBridge = ({ call }: Calls): ManagedModelsBridge => ({
  listModels: call(MANAGED_MODEL_CHANNELS.listModels, 0, guards.assertManagedModels),
  fetch: call(MANAGED_MODEL_CHANNELS.fetch, 1, guards.assertManagedResponse),
  abort: call(MANAGED_MODEL_CHANNELS.abort, 1),
});

const createChatGptBridge = ({ call, subscribe }: Calls): ChatGptBridge => ({
  getStatus: call(CHATGPT_CHANNELS.status, 0),
  signIn: call(CHATGPT_CHANNELS.signIn, 0),
  cancelSignIn: call(CHATGPT_CHANNELS.cancel, 0),
  respond: call(CHATGPT_CHANNELS.respond, 2),
  signOut: call(CHATGPT_CHANNELS.signOut, 0),
  getModels: call(CHATGPT_CHANNELS.models, 0),
  onStatusChanged: subscribe(CHATGPT_CHANNELS.changed),
});

const createSkillsBridge = ({ call }: Calls): SkillsBridge => ({
  configure: call(SKILL_CHANNELS.configure, 1),
  scan: call(SKILL_CHANNELS.scan, 1),
  read: call(SKILL_CHANNELS.read, 1),
  readFile: call(SKILL_CHANNELS.readFile, 2),
  write: call(SKILL_CHANNELS.write, 2),
  importSkill: call(SKILL_CHANNELS.importSkill, 1),
  remove: call(SKILL_CHANNELS.remove, 1),
  seed: call(SKILL_CHANNELS.seed, 0),
  pickFolder: call(SKILL_CHANNELS.pickFolder, 0),
});

function createAgentMemoryBridge({ call }: Calls): AgentMemoryBridge {
  const read = call(AGENT_MEMORY_CHANNELS.read, 2);
  const write = call(AGENT_MEMORY_CHANNELS.write, 1);
  return {
    readUser: () => read("user"),
    writeUser: (content) => write({ scope: "user", mode: "replace", content }),
    readProject: (workspacePath) => read("project", workspacePath),
    writeProject: (workspacePath, content) => write({ scope: "project", workspacePath, mode: "replace", content }),
  };
}

const createProjectAssetsBridge = ({ call, subscribe }: Calls): ProjectAssetsBridge => ({
  write: call(PROJECT_ASSET_CHANNELS.write, 1),
  importPath: call(PROJECT_ASSET_CHANNELS.importPath, 1),
  read: call(PROJECT_ASSET_CHANNELS.read, 1),
  stat: call(PROJECT_ASSET_CHANNELS.stat, 1),
  restore: call(PROJECT_ASSET_CHANNELS.restore, 1),
  watch: call(PROJECT_ASSET_CHANNELS.watch, 2),
  unwatch: call(PROJECT_ASSET_CHANNELS.unwatch, 1),
  relocateWorkspace: call(WORKSPACE_CHANNELS.relocate, 1),
  onChanged: subscribe(PROJECT_ASSET_CHANNELS.changed),
});

const createLibraryAssetsBridge = ({ call, subscribe }: Calls): LibraryAssetsBridge => ({
  list: call(LIBRARY_ASSET_CHANNELS.list, 0),
  write: call(LIBRARY_ASSET_CHANNELS.write, 1),
  importPath: call(LIBRARY_ASSET_CHANNELS.importPath, 1),
  read: call(LIBRARY_ASSET_CHANNELS.read, 1),
  stat: call(LIBRARY_ASSET_CHANNELS.stat, 1),
  remove: call(LIBRARY_ASSET_CHANNELS.remove, 1),
  markLegacyMigrated: call(LIBRARY_ASSET_CHANNELS.markLegacyMigrated, 0),
  onChanged: subscribe(LIBRARY_ASSET_CHANNELS.changed),
});
