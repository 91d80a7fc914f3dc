import type { CanvasImageReader, ContentReply, Outcome } from "./agent.ts";
import type { Methods } from "./channel.ts";
import type { SECTIONS } from "./sections.ts";

/** Every section as its tables alone make it. */
export type Sections = { [Name in keyof typeof SECTIONS]: Methods<(typeof SECTIONS)[Name]> };

export type AccountBridge = Sections["account"];

export interface AgentBridge extends Methods<(typeof SECTIONS)["agent"]> {
  /** Takes the place of the reader before; the function given back removes this one only. */
  setCanvasImageReader(reader: CanvasImageReader): () => void;
  /** Payloads of the kinds "agent", "ops", "attachment_import" and "error" only. */
  onEvent(listener: (payload: unknown) => void): () => void;
}

/** Writing always replaces the whole memory. */
export interface AgentMemoryBridge {
  readUser(): Promise<ContentReply>;
  writeUser(content: string, before?: string): Promise<Outcome>;
  readProject(workspacePath: string): Promise<ContentReply>;
  writeProject(workspacePath: string, content: string, before?: string): Promise<Outcome>;
}

/** The page's one door to the host. The account is there only with a cloud, managed models only with its gateway. */
export interface LumavaneBridge extends Omit<Sections, "account" | "managedModels" | "agent" | "agentMemory"> {
  account?: AccountBridge;
  managedModels?: Sections["managedModels"];
  agent: AgentBridge;
  agentMemory: AgentMemoryBridge;
  /** The host's copy of the settings, as it was when the window opened. */
  keptSettings?: string;
  /** "darwin" on macOS. */
  platform: string;
}

declare global {
  interface Window {
    /** Missing on the plain web site. */
    lumavane?: LumavaneBridge;
  }
}
