/*
 * Gives the card an author and a text for each stored entry. The raw part of an entry has no known
 * shape, so both functions read it field by field, with an empty object where a level is missing,
 * and go on to the next source instead of throwing.
 */
import { fieldsOf, isFilledText, isText } from "../../lib/agent/plain.ts";
import type { AgentSessionEntry } from "../../lib/desktop/agent.ts";
import { translate } from "../../ui/i18n/runtime.ts";

const TOOL_ROLES: unknown[] = ["toolResult", "bashExecution"];

/** Who wrote an entry that a summary stands for. */
export function entryAuthor({ type, role, raw }: AgentSessionEntry): string {
  const entry = fieldsOf(raw) ?? {};
  const message = fieldsOf(entry.message) ?? {};
  if (type === "compaction") return translate("agent.compaction.roleSummary");
  // The order of the checks decides: a role of `assistant` with a custom type of `ApprovalRequest`
  // is shown as an approval, because this comes before the errors and roles.
  const names = [role, type, entry.customType, message.role, fieldsOf(entry.data)?.kind];
  if (names.some((name) => isText(name) && name.toLowerCase().includes("approval"))) {
    return translate("agent.compaction.roleApproval");
  }
  const isError = role === "error" || type === "error" || message.stopReason === "error";
  if (isError || message.errorMessage || entry.error) return translate("agent.compaction.roleError");
  if (role === "user") return translate("agent.compaction.roleUser");
  if (role === "assistant") return translate("agent.compaction.roleAssistant");
  return translate(TOOL_ROLES.includes(role) ? "agent.compaction.roleTool" : "agent.compaction.roleUnknown");
}

/**
 * Undefined means there is no content of a known kind, so `??` in the caller tries the next
 * source. A list without any filled text gives an empty string, which ends that search.
 */
const textOfParts = (content: unknown): string | undefined => {
  if (isText(content)) return content;
  if (!Array.isArray(content)) return undefined;
  return content
    .map((part) => fieldsOf(part)?.text)
    .filter(isFilledText)
    .join("\n");
};

export function entryText({ text, raw }: AgentSessionEntry): string {
  const entry = fieldsOf(raw) ?? {};
  const message = fieldsOf(entry.message) ?? {};
  const data = fieldsOf(entry.data) ?? {};
  const told = [data.text, data.message, data.decision].filter(isFilledText).join(" · ");
  const failure = [message.errorMessage, fieldsOf(entry.error)?.message].find(isFilledText);
  const label = isText(entry.label) ? entry.label : "";
  return text || failure || told || (textOfParts(message.content) ?? textOfParts(entry.content) ?? label);
}
