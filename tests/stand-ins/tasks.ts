import { randomUUID } from "node:crypto";
import { fieldOf, type StandInRequest, type StandInService } from "./contract.ts";

export type TaskState = "queued" | "running" | "done" | "failed";

interface Task {
  key: string;
  prompt: string;
  looks: number;
}
const tasks = new Map<string, Task>();
const decided = new Map<string, TaskState>();

/** Starts a long task and answers with its id. */
export function startTask({ key }: StandInRequest, prompt: unknown): string {
  const id = randomUUID();
  tasks.set(id, { key, prompt: String(prompt ?? ""), looks: 0 });
  return id;
}

/** What the task was asked for. */
export const promptOf = (id: string): string => tasks.get(id)?.prompt ?? "";

/**
 * How far a task has come: queued at the first look, running at the second, then done. A prompt with "[fail]" ends as
 * a failure, one with "[stall]" never ends. What was said at "/__tasks" comes first.
 */
export function lookAt(id: string): TaskState | undefined {
  const task = tasks.get(id);
  if (!task) return undefined;
  task.looks += 1;
  const said = decided.get(task.key);
  if (said) return said;
  if (task.looks === 1) return "queued";
  if (task.looks === 2 || task.prompt.includes("[stall]")) return "running";
  return task.prompt.includes("[fail]") ? "failed" : "done";
}

/** Sets how far all tasks of one key have come, from now on. */
export const taskControl: StandInService = ({ path, body }) => {
  if (path !== "/__tasks") return undefined;
  const key = String(fieldOf(body, "key"));
  const state = fieldOf(body, "state") as TaskState | undefined;
  if (state) decided.set(key, state);
  else decided.delete(key);
  return { status: 204 };
};
