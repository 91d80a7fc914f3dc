import type { AgentSessionEnvelope, CanvasImageReader, ContentReply, Outcome } from "./agent.ts";
import type {
  OneWayChannels,
  PushChannel,
  PushChannels,
  RequestArguments,
  RequestChannel,
  RequestResult,
} from "./channels.ts";

/** A method of the bridge that forwards its arguments on one channel. */
type Call<C extends RequestChannel> = (...args: RequestArguments<C>) => Promise<RequestResult<C>>;
/** The same without an answer, for context that the page keeps telling. */
type Tell<C extends RequestChannel> = (...args: RequestArguments<C>) => void;
type Off = () => void;
type Subscribe<C extends PushChannel> = (listener: (value: PushChannels[C]) => void) => Off;

export interface AccountBridge {
  getState: Call<"account:get-state">;
  signIn: Call<"account:sign-in">;
  retrySignIn: Call<"account:retry-sign-in">;
  cancelSignIn: Call<"account:cancel-sign-in">;
  signOut: Call<"account:sign-out">;
  refresh: Call<"account:refresh">;
  openAccountPage: Call<"account:open-page">;
  getReferralInfo: Call<"account:referral-info">;
  onChanged: Subscribe<"account:changed">;
}

export interface AppReleaseBridge {
  getState: Call<"app-release:get-state">;
  refresh: Call<"app-release:refresh">;
  openDownload: Call<"app-release:open-download">;
  onChanged: Subscribe<"app-release:state-changed">;
}

export interface ManagedModelsBridge {
  listModels: Call<"managed-models:list">;
  fetch: Call<"managed-models:fetch">;
  abort: Call<"managed-models:abort">;
}

export interface ChatGptBridge {
  getStatus: Call<"chatgpt:status">;
  signIn: Call<"chatgpt:sign-in">;
  cancelSignIn: Call<"chatgpt:cancel">;
  respond: Call<"chatgpt:respond">;
  signOut: Call<"chatgpt:sign-out">;
  getModels: Call<"chatgpt:models">;
  onStatusChanged: Subscribe<"chatgpt:changed">;
}

export interface AgentBridge {
  listSessions: Call<"agent:list-sessions">;
  createSession: Call<"agent:create-session">;
  openSession: Call<"agent:open-session">;
  closeSession: Call<"agent:close-session">;
  readSessionEntries: Call<"agent:read-session-entries">;
  prompt: Call<"agent:prompt">;
  abort: Call<"agent:abort">;
  compact: Call<"agent:compact">;
  respondToUserInput: Call<"agent:respond-to-user-input">;
  setApprovalMode: Call<"agent:set-approval-mode">;
  respondToApproval: Call<"agent:respond-to-approval">;
  ensureProjectWorkspace: Call<"project:ensure-workspace">;
  setCanvasSnapshot: Tell<"agent:set-canvas-snapshot">;
  setProjects: Tell<"agent:set-projects">;
  setGenerationStatus: Tell<"agent:set-generation-status">;
  setModels: Tell<"agent:set-models">;
  setScriptEntities: Tell<"agent:set-script-entities">;
  sendOpsReceipts: Call<"agent:ops-receipt">;
  /** Takes the place of the reader before; the function given back removes this one only. */
  setCanvasImageReader(reader: CanvasImageReader): Off;
  importLegacySessions: Call<"agent:import-legacy-sessions">;
  setModelConfig: Call<"agent:set-model-config">;
  /** Payloads of the kinds "agent", "ops", "attachment_import" and "error" only. */
  onEvent(listener: (payload: unknown) => void): Off;
  /** Every envelope as it came. */
  onSessionEvent(listener: (envelope: AgentSessionEnvelope) => void): Off;
  waitForIdle: Call<"agent:wait-for-idle">;
  registerFiles: Call<"agent:register-files">;
  readFile: Call<"agent:read-file">;
  listFolder: Call<"agent:list-folder">;
  fetch: Call<"fetch:request">;
  abortFetch: Call<"fetch:abort">;
}

export interface SkillsBridge {
  configure: Call<"skills:configure">;
  scan: Call<"skills:scan">;
  read: Call<"skills:read">;
  readFile: Call<"skills:read-file">;
  write: Call<"skills:write">;
  importSkill: Call<"skills:import">;
  remove: Call<"skills:remove">;
  seed: Call<"skills:seed">;
  pickFolder: Call<"skills:pick-folder">;
}

/** Writing always replaces the whole memory. */
export interface AgentMemoryBridge {
  readUser(): Promise<ContentReply>;
  writeUser(content: string): Promise<Outcome>;
  readProject(workspacePath: string): Promise<ContentReply>;
  writeProject(workspacePath: string, content: string): Promise<Outcome>;
}

export interface TasksBridge {
  setActiveCount: OneWayChannels["tasks:set-active-count"];
}

export interface ProjectAssetsBridge {
  write: Call<"project-assets:write">;
  importPath: Call<"project-assets:import-path">;
  read: Call<"project-assets:read">;
  stat: Call<"project-assets:stat">;
  restore: Call<"project-assets:restore">;
  watch: Call<"project-assets:watch">;
  unwatch: Call<"project-assets:unwatch">;
  relocateWorkspace: Call<"project:relocate-workspace">;
  onChanged: Subscribe<"project-assets:changed">;
}

export interface LibraryAssetsBridge {
  list: Call<"library-assets:list">;
  write: Call<"library-assets:write">;
  importPath: Call<"library-assets:import-path">;
  read: Call<"library-assets:read">;
  stat: Call<"library-assets:stat">;
  remove: Call<"library-assets:remove">;
  markLegacyMigrated: Call<"library-assets:mark-legacy-migrated">;
  onChanged: Subscribe<"library-assets:changed">;
}

/** The page's one door to the host. Account and managed models are there only when a cloud is set up. */
export interface LumavaneBridge {
  account?: AccountBridge;
  appRelease: AppReleaseBridge;
  managedModels?: ManagedModelsBridge;
  chatgpt: ChatGptBridge;
  agent: AgentBridge;
  skills: SkillsBridge;
  agentMemory: AgentMemoryBridge;
  tasks: TasksBridge;
  projectAssets: ProjectAssetsBridge;
  libraryAssets: LibraryAssetsBridge;
  /** "darwin" on macOS. */
  platform: string;
}

declare global {
  interface Window {
    /** Missing on the plain web site. */
    lumavane?: LumavaneBridge;
  }
}
