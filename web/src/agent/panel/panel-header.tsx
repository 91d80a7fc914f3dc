/*
 * Draws the bar at the top of the agent panel. The side on which the panel sits is read from the
 * config store and closing is written to the panel store, while grabbing, toggling the logs and
 * starting a conversation are reported to the parent through callbacks. The stretch between the
 * grip and the menus takes up the free width and counts clicks, and it shows a tag as long as the
 * logs are shown.
 */
import { MessageSquarePlus, PanelLeftClose, PanelRightClose } from "lucide-react";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { Tag } from "../../ui/controls/tag.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { AgentController } from "../controller/contract.ts";
import { useAgentPanelStore } from "../state/panel-store.ts";
import { BackgroundTasks } from "./background-tasks.tsx";
import { HistoryPopover } from "./history-popover.tsx";
import { SideGrip } from "./side-grip.tsx";
import { useRepeatedClick } from "./use-repeated-click.ts";
import { WorkspaceMenu } from "./workspace-menu.tsx";

export function PanelHeader({
  canvasId,
  controller,
  showsLogs,
  onToggleLogs,
  onGrab,
  onNewSession,
}: {
  canvasId: string;
  controller: AgentController;
  showsLogs: boolean;
  onToggleLogs: () => void;
  /**
   * Gets true when the grip is pressed, and false when it is released, cancelled or pulled far
   * enough to switch sides.
   */
  onGrab: (isGrabbed: boolean) => void;
  onNewSession: () => void;
}) {
  const { t } = useTranslation();
  const side = useAiConfigStore((state) => state.config.chatPanelSide);
  // Five clicks, each at most 2000 ms after the one before, call onToggleLogs once. The count then
  // starts again at zero, so a sixth click toggles nothing.
  const onClick = useRepeatedClick(onToggleLogs);
  return (
    <header className="flex h-12 shrink-0 items-center gap-0.5 px-2">
      <SideGrip onGrab={onGrab} />
      {/* biome-ignore lint/a11y: whoever asks for help is told of these clicks; there is nothing else to do here. */}
      <div
        data-slot="debug-zone"
        className="flex h-full min-w-6 flex-1 items-center overflow-hidden px-1"
        onClick={onClick}
      >
        {showsLogs && <Tag>{t("agent.panel.debugMode")}</Tag>}
      </div>
      <WorkspaceMenu canvasId={canvasId} />
      <BackgroundTasks controller={controller} />
      <HistoryPopover canvasId={canvasId} controller={controller} />
      <IconButton
        icon={MessageSquarePlus}
        label={t("agent.history.newThread")}
        className="text-muted-foreground"
        onClick={() => {
          // Not awaited: onNewSession runs as soon as the call has been started, whether or not
          // the new session exists by then.
          void controller.newSession();
          onNewSession();
        }}
      />
      <IconButton
        icon={side === "right" ? PanelRightClose : PanelLeftClose}
        label={t("topNav.closeAgent")}
        className="text-muted-foreground"
        onClick={() => useAgentPanelStore.getState().setOpen(false)}
      />
    </header>
  );
}
