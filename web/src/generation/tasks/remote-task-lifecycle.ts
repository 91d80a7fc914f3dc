import { useEffect } from "react";
import { messageOf } from "../../lib/message-of.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { notify } from "../../ui/controls/notify.tsx";
import { translate } from "../../ui/i18n/runtime.ts";
import { useAwaitedAnswers } from "./awaited-answers.ts";
import { endOrders, useLastOrders } from "./last-orders.ts";
import { useRemoteTaskStore } from "./task-store.ts";

const LOAD_RETRY_MS = 15_000;
let mounted = 0;

const tellActiveCount = (count: number): void => void window.lumavane?.tasks?.setActiveCount(count);

const activeCount = (): number => useRemoteTaskStore.getState().activeCount() + useAwaitedAnswers.getState().count;

/** By the task's id, which comes with the answer, the result is found at the next start. */
const useUnansweredCount = (): number =>
  useRemoteTaskStore(({ tasks }) => tasks.filter(({ status }) => status === "submitting").length);

const askBeforeLeaving = (event: Event) => event.preventDefault();

/** The host asks before it closes the program while anything is being made, as the browser does where an answer would be lost. */
function useActiveCount() {
  const awaited = useAwaitedAnswers((state) => state.count);
  const all = useRemoteTaskStore((state) => state.activeCount()) + awaited;
  const unanswered = useUnansweredCount();
  const { areOver } = useLastOrders();
  const count = areOver ? unanswered : all;
  // biome-ignore lint/correctness/useExhaustiveDependencies: who quits waits for the number, also for the same one.
  useEffect(() => tellActiveCount(count), [count, areOver]);
  useEffect(() => window.lumavane?.tasks?.onQuit?.(endOrders), []);
  const isClosing = areOver && unanswered > 0;
  useEffect(() => {
    if (isClosing) notify("loading", translate("canvas.remoteTask.quitting"), { duration: 10 });
  }, [isClosing]);
  const isAwaiting = awaited > 0 || unanswered > 0;
  useEffect(() => {
    if (!isAwaiting) return;
    window.addEventListener("beforeunload", askBeforeLeaving);
    return () => window.removeEventListener("beforeunload", askBeforeLeaving);
  }, [isAwaiting]);
  useEffect(() => {
    mounted += 1;
    return () => {
      mounted -= 1;
      tellActiveCount(mounted > 0 ? activeCount() : 0);
    };
  }, []);
}

/** Reads the records; a database that fails now may answer later. */
function useTaskRecords(): boolean {
  const isLoaded = useRemoteTaskStore((state) => state.hydrated);
  useEffect(() => {
    if (isLoaded) return;
    const load = () =>
      useRemoteTaskStore
        .getState()
        .flush()
        .catch((error: unknown) => console.error(`[remote-media-task] records are unavailable: ${messageOf(error)}`));
    void load();
    const timer = setInterval(() => void load(), LOAD_RETRY_MS);
    return () => clearInterval(timer);
  }, [isLoaded]);
  return isLoaded;
}

/** The services with all their rules load when the page has something to follow, not before it shows. */
function followTasks(): () => void {
  let isOver = false;
  let stop = () => {};
  import("./remote-tasks.ts")
    .then(({ followRemoteTasks }) => {
      if (!isOver) stop = followRemoteTasks();
    })
    .catch((error: unknown) => console.error(`[remote-media-task] tasks are not followed: ${messageOf(error)}`));
  return () => {
    isOver = true;
    stop();
  };
}

/** Rendered once, at the root of the page. */
export function RemoteTaskLifecycle(): null {
  // What was damaged is set aside. The rest goes on, with all that is being made for it.
  const hasProjects = useProjectStore(({ hydrationStatus: status }) => status === "success" || status === "degraded");
  const hasRecords = useTaskRecords();
  useActiveCount();
  useEffect(() => (hasProjects && hasRecords ? followTasks() : undefined), [hasProjects, hasRecords]);
  return null;
}
