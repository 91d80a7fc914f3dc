import { Sparkles } from "lucide-react";
import type { ReactNode } from "react";
import { useAgentPanelStore } from "../../agent/state/panel-store.ts";
import { Button, type ButtonProps } from "../../ui/controls/button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { HAS_AGENT_BRIDGE } from "../../ui/shared/bridge.ts";
import { useStudio } from "../studio-context.ts";

/** Hands the script to the agent: leads back to the canvas, where its panel is. The web site has no agent. */
export function AgentButton({ children, ...props }: Omit<ButtonProps, "onClick"> & { children: ReactNode }) {
  const { t } = useTranslation();
  const { close } = useStudio();
  return (
    <span title={HAS_AGENT_BRIDGE ? undefined : t("aiSources.desktopOnly")}>
      <Button
        variant="outline"
        disabled={!HAS_AGENT_BRIDGE}
        {...props}
        onClick={() => {
          close();
          useAgentPanelStore.getState().setOpen(true);
        }}
      >
        <Sparkles aria-hidden />
        {children}
      </Button>
    </span>
  );
}
