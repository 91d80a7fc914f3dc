/*
 * Tells how a remote task is getting on: what it does now, its progress if known, and the seconds
 * since it was submitted. RemoteTaskBadge gets its first words from taskActivity, which turns the
 * task's summary into a message key. The seconds come from useNow, a clock that each badge runs
 * for itself while it is mounted.
 */
import { useEffect, useState } from "react";
import type { NodeRemoteTaskSummary, RemoteMediaTaskPhase } from "../../../types/remote-task.ts";
import { type MessageKey, useTranslation } from "../../../ui/i18n/runtime.ts";

const PHASES: Record<RemoteMediaTaskPhase, MessageKey> = {
  queued: "canvas.remoteTask.queued",
  running: "canvas.remoteTask.running",
  delivering: "canvas.remoteTask.delivering",
  settling: "canvas.remoteTask.settling",
  downloading: "canvas.remoteTask.downloading",
  saving: "canvas.remoteTask.saving",
};

/** What the task is doing right now. */
export function taskActivity({ status, recoveryPhase, phase }: NodeRemoteTaskSummary): MessageKey {
  // The status goes first: a task that waits for the network says so even while a recovery phase
  // is set.
  if (status === "submitting") return "canvas.remoteTask.submitting";
  if (status === "waiting_network") return "canvas.remoteTask.waitingNetwork";
  if (status === "waiting_configuration") return "canvas.remoteTask.waitingConfiguration";
  if (recoveryPhase === "confirming") return "canvas.remoteTask.confirmingSubmission";
  if (recoveryPhase) return "canvas.remoteTask.fetchingResult";
  // A task that has no phase yet reads as queued.
  return PHASES[phase ?? "queued"];
}

function useNow(): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return now;
}

export function RemoteTaskBadge({ task }: { task: NodeRemoteTaskSummary }) {
  const { t } = useTranslation();
  // submittedAt can be later than the last tick, so the result is held at 0. After 2999 ms it
  // still says 2.
  const seconds = Math.max(0, Math.floor((useNow() - task.submittedAt) / 1000));
  // Only undefined hides the progress: 0 is shown, and 41.6 becomes 42.
  const progress =
    task.progress === undefined ? "" : ` · ${t("canvas.remoteTask.progress", { progress: Math.round(task.progress) })}`;
  return (
    <div className="text-center text-(--node-text) text-xs tabular-nums leading-relaxed">
      <p>
        {t(taskActivity(task))}
        {progress}
      </p>
      <p className="text-(--node-placeholder)">{t("canvas.remoteTask.elapsed", { seconds })}</p>
    </div>
  );
}
