import { ACCOUNT, APP_RELEASE } from "./account.ts";
import { AGENT } from "./agent.ts";
import { AGENT_MEMORY } from "./agent-memory.ts";
import { LIBRARY_ASSETS, PROJECT_ASSETS, WORKSPACE } from "./assets.ts";
import { CHATGPT } from "./chatgpt.ts";
import { MANAGED_MODELS } from "./managed-models.ts";
import { FETCH } from "./network.ts";
import { SKILLS } from "./skills.ts";
import { SYNC } from "./sync.ts";
import { TASKS } from "./tasks.ts";
import { TEXT_COPIES } from "./text-copies.ts";

/** The sections of the bridge with their channels: methods, types and tests follow from them. */
export const SECTIONS = {
  account: ACCOUNT,
  appRelease: APP_RELEASE,
  managedModels: MANAGED_MODELS,
  chatgpt: CHATGPT,
  agent: { ...AGENT, ...FETCH, ensureProjectWorkspace: WORKSPACE.ensureProjectWorkspace },
  skills: SKILLS,
  agentMemory: AGENT_MEMORY,
  tasks: TASKS,
  projectAssets: {
    ...PROJECT_ASSETS,
    relocateWorkspace: WORKSPACE.relocateWorkspace,
    findMovedWorkspaces: WORKSPACE.findMovedWorkspaces,
  },
  libraryAssets: LIBRARY_ASSETS,
  textCopies: TEXT_COPIES,
  sync: SYNC,
};

type Tables = (typeof SECTIONS)[keyof typeof SECTIONS];
type ChannelsOf<Table> = Table extends Table ? Table[keyof Table] : never;
/** Every channel. From this list the compiler knows what a handler must give before it has read the handler. */
export type KnownChannel = ChannelsOf<Tables>;
