/*
 * Shows a counter of sessions that are still at work outside the active conversation, with a list
 * to stop or open them. The rows come straight from the sessions store, so a task leaves the list
 * once its unfinished flag is gone or it becomes the active one. BackgroundTasks passes the
 * controller's calls down as callbacks, and Task adds the navigation to the right canvas.
 */
import { ArrowUpRight, Square } from "lucide-react";
import { useEffect, useState } from "react";
import { useNavigate } from "react-router";
import { useShallow } from "zustand/react/shallow";
import type { AgentSessionSummary } from "../../lib/desktop/agent.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { Button } from "../../ui/controls/button.tsx";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { LoadingSpinner } from "../../ui/controls/loading-spinner.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../ui/controls/popover.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { AgentController } from "../controller/contract.ts";
import { useAgentSessionsStore } from "../state/sessions-store.ts";
import { SESSION_STATUS_LABELS, sessionTitle } from "./session-labels.ts";

/** What the agent does besides the conversation in the panel. */
export function BackgroundTasks({
  controller,
}: {
  controller: Pick<AgentController, "abortSession" | "continueSession">;
}) {
  const { t } = useTranslation();
  const [open, setOpen] = useState(false);
  // filter returns a new array each time, so useShallow compares the elements instead; without it
  // the selector would never give a stable result. With three sessions, two of them unfinished and
  // one of those active, one task is left.
  const tasks = useAgentSessionsStore(
    useShallow(({ sessions, activeSessionId }) =>
      sessions.filter(
        ({ sessionId, hasUnfinishedOperation }) => hasUnfinishedOperation && sessionId !== activeSessionId,
      ),
    ),
  );
  if (tasks.length === 0) return null;
  const title = t("agent.background.title");
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button variant="ghost" size="sm" title={title} aria-label={title} className="px-1.5 text-xs tabular-nums">
          <LoadingSpinner className="size-3.5" />
          {tasks.length}
        </Button>
      </PopoverTrigger>
      <PopoverContent align="end" aria-label={title} className="w-80 p-2">
        <h3 className="px-2 pt-1 pb-1.5 font-medium text-[13px]">{title}</h3>
        <ul>
          {tasks.map((task) => (
            <Task
              key={task.sessionId}
              task={task}
              onStop={() => void controller.abortSession(task.sessionId)}
              onOpen={() => {
                setOpen(false);
                // On another canvas it is the latest conversation, and shown by itself.
                void controller.continueSession(task.sessionId);
              }}
            />
          ))}
        </ul>
      </PopoverContent>
    </Popover>
  );
}

/**
 * In milliseconds.
 */
const STOPPING = 1500;

function Task({ task, onStop, onOpen }: { task: AgentSessionSummary; onStop: () => void; onOpen: () => void }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const { title, status, scope } = task;
  // Undefined when the canvas isn't found; the row then shows the session's title, as it does for
  // a canvas with an empty title.
  const canvasTitle = useProjectStore((state) => state.findCanvas(scope.canvasId)?.canvas.title);
  const [isStopping, setIsStopping] = useState(false);
  // The spinner is bounded by time, not by the outcome: if the session is still listed after 1500
  // ms, the button can be pressed again. A row that disappears sooner clears its timer on unmount.
  useEffect(() => {
    if (!isStopping) return;
    const timer = setTimeout(() => setIsStopping(false), STOPPING);
    return () => clearTimeout(timer);
  }, [isStopping]);
  // The session is continued first and the canvas opened after, without waiting for the former.
  // The project is looked up at the moment of the click; the one noted in the session's scope
  // serves only when the canvas can't be found.
  const open = () => {
    onOpen();
    // The canvas may have moved to another project since.
    const projectId = useProjectStore.getState().findCanvas(scope.canvasId)?.project.id ?? scope.projectId;
    void navigate(`/canvas/${projectId}/${scope.canvasId}`);
  };
  return (
    <li className="flex items-center gap-1 rounded-lg px-2 py-1.5">
      <span className="min-w-0 flex-1">
        <span className="block truncate text-[13px]">{canvasTitle || sessionTitle(title)}</span>
        <span className="block text-muted-foreground text-xs">{t(SESSION_STATUS_LABELS[status])}</span>
      </span>
      <IconButton
        icon={Square}
        label={t("agent.background.stop")}
        loading={isStopping}
        onClick={() => {
          setIsStopping(true);
          onStop();
        }}
      />
      <IconButton icon={ArrowUpRight} label={t("agent.background.open")} onClick={open} />
    </li>
  );
}
