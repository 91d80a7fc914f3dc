/*
 * A popover with two views in one place: the list of a canvas's sessions and a preview of one of
 * them. Opening an entry only reads it; the conversation in the panel changes when the user
 * continues a session or starts a new one, and both of these close the popover first. Closing a
 * session from the list leaves the popover open.
 */
import { History, MessageSquarePlus } from "lucide-react";
import { useState } from "react";
import type { AgentSessionSummary } from "../../lib/desktop/agent.ts";
import { Button } from "../../ui/controls/button.tsx";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../ui/controls/popover.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { AgentController } from "../controller/contract.ts";
import { SessionList } from "./session-list.tsx";
import { SessionPreview } from "./session-preview.tsx";

/** The earlier conversations of the canvas. */
export function HistoryPopover({ canvasId, controller }: { canvasId: string; controller: AgentController }) {
  const { t } = useTranslation();
  const [open, setOpen] = useState(false);
  // Decides the view: null shows the list, a session shows its preview.
  const [read, setRead] = useState<AgentSessionSummary | null>(null);
  // Each opening and closing drops the preview, so the popover begins with the list. Popover calls
  // it for its own changes, and startNew and goOn use it so that they don't leave a preview
  // behind.
  const show = (isOpen: boolean) => {
    setOpen(isOpen);
    setRead(null);
  };
  const startNew = () => {
    show(false);
    void controller.newSession();
  };
  // Shared by the list and the preview, so continuing works the same from both. The popover closes
  // at once, without waiting for the controller.
  const goOn = ({ sessionId }: AgentSessionSummary) => {
    show(false);
    void controller.continueSession(sessionId);
  };
  const title = t("agent.panel.history");
  return (
    <Popover open={open} onOpenChange={show}>
      <PopoverTrigger asChild>
        <IconButton icon={History} label={title} className="text-muted-foreground aria-expanded:bg-item-hover" />
      </PopoverTrigger>
      <PopoverContent align="end" aria-label={title} className="flex max-h-[min(70vh,560px)] w-92 flex-col p-2">
        {read ? (
          <SessionPreview
            session={read}
            readEntries={controller.readEntries}
            onBack={() => setRead(null)}
            onContinue={() => goOn(read)}
          />
        ) : (
          <>
            <header className="flex items-center justify-between px-2 pb-1.5">
              <h3 className="font-medium text-[13px]">{title}</h3>
              <Button size="sm" variant="ghost" className="-mr-1.5 text-xs" onClick={startNew}>
                <MessageSquarePlus className="size-3.5" aria-hidden />
                {t("agent.history.newThread")}
              </Button>
            </header>
            <div className="min-h-0 overflow-y-auto">
              <SessionList
                canvasId={canvasId}
                onOpen={setRead}
                onContinue={goOn}
                onClose={({ sessionId }) => void controller.closeSession(sessionId)}
                onNew={startNew}
              />
            </div>
          </>
        )}
      </PopoverContent>
    </Popover>
  );
}
