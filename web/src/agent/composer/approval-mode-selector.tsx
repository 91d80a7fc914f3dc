/*
 * Draws a dropdown that shows the mode in force and lets the user pick another. The mode belongs
 * to the owner: a choice goes out through the callback, and the trigger changes only when the
 * owner passes the new mode back in. One table of icons and texts feeds both the trigger and the
 * menu entries.
 */
import { Check, type LucideIcon, ShieldCheck, ShieldOff } from "lucide-react";
import type { AgentApprovalMode } from "../../lib/desktop/agent.ts";
import { buttonClass } from "../../ui/controls/button.tsx";
import { cn } from "../../ui/controls/cn.ts";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../ui/controls/dropdown-menu.tsx";
import { type MessageKey, useTranslation } from "../../ui/i18n/runtime.ts";

/**
 * Typed as a Record, so a mode added to the type doesn't compile until it has an entry here. The
 * order of the keys is the order in the menu.
 */
const MODES: Record<AgentApprovalMode, { icon: LucideIcon; title: MessageKey; description: MessageKey }> = {
  confirm_changes: {
    icon: ShieldCheck,
    title: "agent.approval.confirmChanges",
    description: "agent.approval.confirmChangesDescription",
  },
  full_access: {
    icon: ShieldOff,
    title: "agent.approval.fullAccess",
    description: "agent.approval.fullAccessDescription",
  },
};

/** Whether the agent asks before it runs commands and changes files. */
export function ApprovalModeSelector({
  mode,
  onChange,
}: {
  mode: AgentApprovalMode;
  /**
   * Called only with a mode other than the current one; choosing the checked entry does nothing.
   */
  onChange: (mode: AgentApprovalMode) => void;
}) {
  const { t } = useTranslation();
  const { icon: Icon, title } = MODES[mode];
  // The title is translated first and then set into the sentence. The trigger needs this label
  // because its visible text is hidden while the container is narrower than 660 pixels, leaving
  // just the icon.
  const label = t("agent.approval.selectMode", { mode: t(title) });
  return (
    <DropdownMenu modal={false}>
      <DropdownMenuTrigger
        title={label}
        aria-label={label}
        className={cn(buttonClass("ghost"), "px-2 text-[13px]", mode === "full_access" && "text-warning")}
      >
        <Icon aria-hidden />
        <span className="hidden @min-[660px]:inline">{t(title)}</span>
      </DropdownMenuTrigger>
      <DropdownMenuContent side="top" className="w-72">
        {Object.entries(MODES).map(([key, { icon: ModeIcon, title: name, description }]) => (
          <DropdownMenuItem
            key={key}
            role="menuitemradio"
            aria-checked={key === mode}
            className="items-start gap-2.5"
            onSelect={() => key !== mode && onChange(key as AgentApprovalMode)}
          >
            <ModeIcon className="mt-0.5" aria-hidden />
            <span className="min-w-0 flex-1">
              <span className="block text-[13px]">{t(name)}</span>
              <span className="block text-muted-foreground text-xs leading-relaxed">{t(description)}</span>
            </span>
            {key === mode && <Check className="mt-0.5" aria-hidden />}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
