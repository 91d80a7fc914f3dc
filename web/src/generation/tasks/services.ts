import type { ProjectStore } from "../../project/store/project-store.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { StoredMedia } from "../../types/media.ts";
import type { RemoteMediaTask, RemoteTaskRunContext } from "../../types/remote-task.ts";
import type { GenerationResult } from "../adapters/contract.ts";
import type { getMediaAdapter } from "../adapters/registry.ts";
import type { Clock } from "../shared/clock.ts";
import type { TaskStore } from "./task-store.ts";

/** Where a result goes right now: a canvas can move while its task runs. */
export interface TaskPlace {
  projectId: string;
  projectTitle: string;
  canvasId: string;
  nodeId: string;
}

/** A stored result that no node holds yet. */
export interface TaskOutput {
  media: StoredMedia;
  /** A node holds it now. */
  keep(): void;
  discard(): Promise<void>;
}

/** Fetches and stores a result. Nothing is stored when its place is gone by then. */
export type StoreTaskResult = (
  task: RemoteMediaTask,
  result: GenerationResult,
  findPlace: () => TaskPlace | undefined,
  context: RemoteTaskRunContext,
) => Promise<TaskOutput | undefined>;

/** All that the long tasks need of the rest of the program. */
export interface TaskServices {
  clock: Clock;
  /** Whether the machine itself has no network. */
  isOffline(): boolean;
  /** The bytes that still fit on the disk; nothing where nobody tells. */
  freeSpace(): Promise<number | undefined>;
  /** Tells the user of a result that waits for room on the disk, until it is forgotten. */
  tellOfNoRoom(result: object): void;
  forgetNoRoom(result: object): void;
  records: Pick<TaskStore, "getState">;
  projects: { getState(): Pick<ProjectStore, "projects" | "findCanvas" | "transactCanvasNodes"> };
  getAdapter: typeof getMediaAdapter;
  config(): AiConfig;
  storeResult: StoreTaskResult;
}
