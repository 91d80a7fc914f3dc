/*
 * Lets the user drag the panel to the other side: a press notes where it began, and moves are
 * measured from there until the pull is long enough or the press ends.
 */
import { GripVertical } from "lucide-react";
import { type PointerEvent, useRef } from "react";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";

const FAR_ENOUGH = 30;

/** Pulled towards the other side of the canvas, it takes the panel there. */
export function SideGrip({ onGrab }: { onGrab: (isGrabbed: boolean) => void }) {
  const { t } = useTranslation();
  const side = useAiConfigStore((state) => state.config.chatPanelSide);
  const update = useAiConfigStore((state) => state.updateConfig);
  const start = useRef<number | null>(null);
  const end = () => {
    start.current = null;
    onGrab(false);
  };
  const move = ({ clientX }: PointerEvent) => {
    if (start.current === null) return;
    // Counts only the pull towards the other side. With the panel on the right, a press at 900
    // that has come to 865 gives 35 and switches; pulling the other way gives a negative number.
    const way = side === "right" ? start.current - clientX : clientX - start.current;
    if (way < FAR_ENOUGH) return;
    // Forgets the start before switching, so that later moves of the same press can't switch back.
    end();
    update("chatPanelSide", side === "right" ? "left" : "right");
  };
  return (
    <IconButton
      icon={GripVertical}
      label={t("agent.panel.dragToSwitchSide")}
      className="cursor-grab touch-none text-muted-foreground active:cursor-grabbing"
      onPointerDown={(event) => {
        if (event.button !== 0) return;
        // Keeps moves and the release coming to the grip after the pointer has left it.
        event.currentTarget.setPointerCapture(event.pointerId);
        start.current = event.clientX;
        onGrab(true);
      }}
      onPointerMove={move}
      onPointerUp={end}
      onPointerCancel={end}
    />
  );
}
