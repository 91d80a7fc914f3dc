/*
 * Shows one pending approval and passes the user's decision on. The method of the request picks
 * the icon and the title, and below them stand the reason, the subject and the working folder, the
 * last two passed through exactText. The card keeps no state: the decision under way comes back
 * within the approval, which then disables all the buttons and marks the chosen one as loading.
 */
import { FilePen, Globe, type LucideIcon, SquareTerminal } from "lucide-react";
import { APPROVAL_REASONS, type ApprovalDetail, subjectOf } from "../../lib/agent/requests.ts";
import type { AgentApprovalDecision } from "../../lib/desktop/agent.ts";
import { Button, type ButtonVariant } from "../../ui/controls/button.tsx";
import { type MessageKey, useTranslation } from "../../ui/i18n/runtime.ts";
import type { PendingApproval } from "../state/sessions-store.ts";
import { exactText } from "./exact-text.ts";
import { RequestCard } from "./request-card.tsx";

/**
 * In the order of display. The automatic margin of the first keeps declining apart from the two
 * that allow.
 */
const DECISIONS: [decision: AgentApprovalDecision, label: MessageKey, variant: ButtonVariant, className?: string][] = [
  ["decline", "agent.message.decline", "ghost", "mr-auto text-danger hover:bg-danger/10"],
  ["acceptForSession", "agent.message.allowSession", "outline"],
  ["accept", "agent.message.allowOnce", "default"],
];

/**
 * A method without an entry fails to compile, so the lookup below always finds one.
 */
const KINDS: Record<ApprovalDetail["method"], [icon: LucideIcon, title: MessageKey]> = {
  "exec/command/requestApproval": [SquareTerminal, "agent.message.commandApproval"],
  "item/fileChange/requestApproval": [FilePen, "agent.message.fileApproval"],
  "network/requestApproval": [Globe, "agent.message.networkApproval"],
};
const REASONS = ["bash", "edit", "write", "network"] as const;

/** Says exactly what will run or change, and where, and asks for leave. */
export function ApprovalCard({
  approval,
  onDecide,
}: {
  approval: PendingApproval;
  onDecide: (decision: AgentApprovalDecision) => void;
}) {
  const { t } = useTranslation();
  const { reason, deciding } = approval;
  // Compares the whole text of the reason, not its name: one equal to APPROVAL_REASONS.edit gives
  // "edit" and is shown translated. Other reasons appear as they came, and an empty one not at
  // all.
  const known = REASONS.find((name) => APPROVAL_REASONS[name] === reason);
  const [icon, title] = KINDS[approval.method];
  // The detail of a click counts the presses in a row: 1 for a single one and 2 for the second of
  // a double click, which is ignored. The keyboard gives 0, so it still decides.
  return (
    <RequestCard
      icon={icon}
      title={t(title)}
      footer={DECISIONS.map(([decision, label, variant, className]) => (
        <Button
          key={decision}
          size="sm"
          variant={variant}
          className={className}
          disabled={deciding !== undefined}
          loading={deciding === decision}
          // The second press of a double click falls on the next card, which nobody has read.
          onClick={({ detail }) => detail < 2 && onDecide(decision)}
        >
          {t(label)}
        </Button>
      ))}
    >
      {reason && <p className="text-muted-foreground">{known ? t(`agent.approval.reason.${known}`) : reason}</p>}
      <pre className="max-h-60 select-text overflow-y-auto whitespace-pre-wrap rounded-lg bg-item-hover px-3 py-2 font-mono text-xs leading-relaxed [overflow-wrap:anywhere]">
        {exactText(subjectOf(approval))}
      </pre>
      {approval.cwd && (
        <p className="select-text text-muted-foreground text-xs [overflow-wrap:anywhere]">
          {t("agent.message.commandCwd", { cwd: exactText(approval.cwd) })}
        </p>
      )}
    </RequestCard>
  );
}
