import { create } from "zustand";
import type { KeyValueStore } from "../../lib/storage/database.ts";
import { unreadableKey } from "../../lib/storage/guarded-storage.ts";
import { appState } from "../../lib/storage/page-database.ts";
import { copiedByHost } from "../../project/store/host-copy.ts";
import { WriteQueue } from "../../project/store/write-queue.ts";
import { isActiveRemoteStatus, type RemoteMediaTask } from "../../types/remote-task.ts";
import { list, parseJson, record } from "../shared/json.ts";
import { type NewTask, newTask, pruneTasks, readTask, type TaskPatch } from "./record.ts";

export const REMOTE_TASKS_KEY = "lumavane:remote_media_tasks";
const VERSION = 1;

export interface TaskChange {
  id: string;
  patch: TaskPatch;
  /** Asked right before the change is made: another one may have come first. */
  when?(task: RemoteMediaTask): boolean;
}

export interface RemoteTaskStore {
  /** True once the stored list was read. */
  hydrated: boolean;
  tasks: readonly RemoteMediaTask[];
  /** Adds a record. It is kept only when a `flush` after it succeeds. */
  createTask(input: NewTask): RemoteMediaTask;
  patchTask(id: string, patch: TaskPatch): void;
  /** For what isn't worth a write of its own: it is kept with the next change. */
  noteTask(id: string, patch: TaskPatch): void;
  /** Changes records that are kept before they are seen, and answers with those that it changed. */
  persistTaskPatches(changes: readonly TaskChange[]): Promise<RemoteMediaTask[]>;
  /** Ends what still runs for a node, so that it can be made anew. */
  interruptTasksForNode(projectId: string, canvasId: string, nodeId: string): void;
  activeCount(): number;
  /** Settled when the list is kept as it is now. Fails as long as the stored one can't be read. */
  flush(): Promise<void>;
}

export const isTaskOfNode = ({ target }: RemoteMediaTask, canvasId: string, nodeId: string): boolean =>
  target.canvasId === canvasId && (target.nodeId === nodeId || target.sourceNodeId === nodeId);

/** The tasks of a stored text; one that can't be trusted drops only itself. */
function parseTasks(text: string): RemoteMediaTask[] | undefined {
  const { version, state } = record(parseJson(text));
  const { tasks } = record(state);
  return version === VERSION && Array.isArray(tasks) ? list(tasks).flatMap((task) => readTask(task) ?? []) : undefined;
}

const patchOne = (tasks: readonly RemoteMediaTask[], id: string, patch: TaskPatch): RemoteMediaTask[] =>
  tasks.map((task) => (task.id === id ? { ...task, ...patch } : task));

/** Holds the records of all long generations. After a failed read nothing is written until a later one succeeds. */
export function createTaskStore(texts: KeyValueStore<string>, now: () => number = Date.now) {
  const queue = new WriteQueue();
  let kept: readonly RemoteMediaTask[] | undefined;

  return create<RemoteTaskStore>()((set, get) => {
    const write = async (tasks: readonly RemoteMediaTask[]) => {
      if (tasks === kept) return;
      await texts.set(REMOTE_TASKS_KEY, JSON.stringify({ version: VERSION, state: { tasks } }));
      kept = tasks;
    };
    const load = async () => {
      const text = await texts.get(REMOTE_TASKS_KEY);
      const found = text === undefined ? [] : parseTasks(text);
      if (!found && text !== undefined) await texts.set(unreadableKey(REMOTE_TASKS_KEY), text);
      const own = new Map(get().tasks.map((task) => [task.id, task]));
      const stored = (found ?? []).map((task) => own.get(task.id) ?? task);
      const known = new Set(stored.map((task) => task.id));
      const joined = [...stored, ...get().tasks.filter((task) => !known.has(task.id))];
      set({ hydrated: true, tasks: pruneTasks(joined, now()) });
    };
    const inTurn = <T>(step: () => Promise<T>) =>
      queue.run(async () => {
        if (!get().hydrated) await load();
        return step();
      });
    const flush = () => inTurn(() => write(get().tasks));
    const change = (update: (tasks: readonly RemoteMediaTask[]) => readonly RemoteMediaTask[]) => {
      set({ tasks: pruneTasks(update(get().tasks), now()) });
      // Whoever needs to know awaits a flush of his own.
      flush().catch((error: unknown) => console.error("[remote-media-task] records could not be saved", error));
    };
    const apply = (tasks: readonly RemoteMediaTask[], changes: readonly TaskChange[]) => {
      const changed = new Map<string, RemoteMediaTask>();
      for (const { id, patch, when } of changes) {
        const task = changed.get(id) ?? tasks.find((one) => one.id === id);
        if (task && when?.(task) !== false) changed.set(id, { ...task, ...patch });
      }
      return changed;
    };

    return {
      hydrated: false,
      tasks: [],
      createTask(input) {
        const task = newTask({ now: now(), ...input });
        change((tasks) => [...tasks, task]);
        return task;
      },
      noteTask: (id, patch) => set({ tasks: patchOne(get().tasks, id, patch) }),
      patchTask: (id, patch) => change((tasks) => patchOne(tasks, id, patch)),
      persistTaskPatches: (changes) =>
        inTurn(async () => {
          for (;;) {
            const before = get().tasks;
            const changed = apply(before, changes);
            if (changed.size === 0) return [];
            const after = pruneTasks(
              before.map((task) => changed.get(task.id) ?? task),
              now(),
            );
            await write(after);
            // A record that was added or changed meanwhile is written with the others.
            if (get().tasks !== before) continue;
            set({ tasks: after });
            return [...changed.values()];
          }
        }),
      interruptTasksForNode(_projectId, canvasId, nodeId) {
        const isOpen = (task: RemoteMediaTask) =>
          isActiveRemoteStatus(task.status) && isTaskOfNode(task, canvasId, nodeId);
        if (!get().tasks.some(isOpen)) return;
        change((tasks) =>
          tasks.map((task) => (isOpen(task) ? { ...task, status: "interrupted", lastPolledAt: now() } : task)),
        );
      },
      activeCount: () => get().tasks.filter((task) => isActiveRemoteStatus(task.status)).length,
      flush,
    };
  });
}
export type TaskStore = ReturnType<typeof createTaskStore>;

/** The page's one list of long generations. A film whose record is lost would be ordered, and paid, once more. */
export const useRemoteTaskStore = createTaskStore(copiedByHost(appState, REMOTE_TASKS_KEY, "tasks", { atOnce: true }));
