/*
 * Works in a fixed order: it checks the whole input before touching the disk, looks for the
 * marker, compares the conversations with the session files that already exist, writes what is
 * lacking, and writes the marker last. The checks report a problem as a text in place of a list,
 * which becomes a reply with `ok: false`. Troubles with the marker or the folder become such
 * replies too, while a failure to list or create session files rejects the promise.
 */
import { randomUUID } from "node:crypto";
import { access, mkdir, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { fieldsOf, isSize, isText } from "#lib/agent/plain.ts";
import { isValidSessionId } from "#lib/agent/session.ts";
import type { AgentSessionSummary, LegacyAgentSession, LegacyImportReply } from "#lib/desktop/agent.ts";
import { rename } from "../../busy-files.ts";
import { messageOf } from "../../channels.ts";
import type { SessionFiles } from "./session-files.ts";

/**
 * Spread at both places of use, so that `usage` and `cost` of a message are objects of their own.
 */
const NOTHING = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };

/** Turns the conversations that the page once kept itself into session files, once for all. */
export async function importLegacySessions(
  input: unknown,
  files: SessionFiles,
  marker: string,
): Promise<LegacyImportReply> {
  const legacy = parseLegacySessions(input);
  // A good result is an array, so a text can only be the reason for a refusal. This comes before
  // the look at the marker: bad input is refused even after a finished import.
  if (isText(legacy)) return refuse(legacy);
  try {
    if (await exists(marker)) return { ok: true, imported: 0, sessions: [] };
  } catch (failure) {
    return refuse(`无法读取旧历史迁移标记：${messageOf(failure)}`);
  }
  try {
    await mkdir(files.folder, { recursive: true });
  } catch (failure) {
    return refuse(`无法创建 Agent 会话目录：${messageOf(failure)}`);
  }
  // An import that broke off has left some of them here.
  const stored = new Set((await files.list()).sessions.map(({ sessionId }) => sessionId));
  const sessions: AgentSessionSummary[] = [];
  // Holds just what this run wrote. Of three conversations with one already stored, the reply
  // tells of two.
  for (const session of legacy) if (!stored.has(session.id)) sessions.push(await importOne(session, files));
  try {
    // Has to come last. If a conversation fails before, no marker exists, and the next run goes
    // through the list again and skips what is stored.
    await writeMarker(marker, sessions.length);
  } catch (failure) {
    return refuse(`无法写入旧历史迁移标记：${messageOf(failure)}`);
  }
  return { ok: true, imported: sessions.length, sessions };
}

async function importOne(session: LegacyAgentSession, files: SessionFiles): Promise<AgentSessionSummary> {
  const { id: sessionId, title, createdAt, updatedAt } = session;
  const scope = { projectId: session.scope === "default" ? "" : session.scope, canvasId: "" };
  // The checked messages carry no time of their own, so all get that of the conversation's
  // beginning, and their order rests on the array alone.
  const messages = session.messages.map(({ role, text = "" }) =>
    role === "user" ? { role, content: text, timestamp: createdAt } : assistantMessage(text, createdAt),
  );
  await files.create({ scope, title, sessionId, history: { createdAt, updatedAt, messages } });
  return {
    sessionId,
    title: title.trim() || "旧 Agent 会话",
    scope,
    createdAt,
    updatedAt,
    status: "idle",
    hasUnfinishedOperation: false,
  };
}

/**
 * The old records tell neither model nor usage, so those fields get fixed names and zero counts.
 */
const assistantMessage = (text: string, timestamp: number) => ({
  role: "assistant",
  content: [{ type: "text", text }],
  api: "lumavane-legacy",
  provider: "lumavane-legacy",
  model: "legacy",
  usage: { ...NOTHING, totalTokens: 0, cost: { ...NOTHING, total: 0 } },
  stopReason: "stop",
  timestamp,
});

/** The checked conversations with what was said in them, or what is wrong with the first bad one. */
export function parseLegacySessions(raw: unknown): LegacyAgentSession[] | string {
  if (!Array.isArray(raw)) return "旧 Agent 历史必须是数组";
  const seen = new Set<unknown>();
  const sessions: LegacyAgentSession[] = [];
  for (const [index, element] of raw.entries()) {
    const place = `旧 Agent 历史[${index}]`;
    const fields = fieldsOf(element);
    if (!fields) return `${place}必须是对象`;
    const { id, scope, title, createdAt, updatedAt } = fields;
    if (!isValidSessionId(id)) return `${place}.id 非法`;
    if (!isText(scope)) return `${place}.scope 非法`;
    if (!isText(title)) return `${place}.title 非法`;
    if (!isSize(createdAt)) return `${place}.createdAt 非法`;
    // Equal times pass: created at 5 and updated at 5 is fine, updated at 4 is refused.
    if (!isSize(updatedAt) || updatedAt < createdAt) return `${place}.updatedAt 非法`;
    if (!Array.isArray(fields.messages)) return `${place}.messages 非法`;
    // The set of stored ids isn't extended while importing, so two conversations with one id would
    // both be written if they got past here.
    if (seen.has(id)) return `${place}.id 重复`;
    seen.add(id);
    const messages = parseMessages(fields.messages, place);
    if (isText(messages)) return messages;
    sessions.push({ id, scope, title, createdAt, updatedAt, messages });
  }
  return sessions;
}

function parseMessages(raw: unknown[], place: string): LegacyAgentSession["messages"] | string {
  const messages: LegacyAgentSession["messages"] = [];
  for (const [index, element] of raw.entries()) {
    const message = fieldsOf(element);
    if (!message) return `${place}.messages[${index}]必须是对象`;
    const { role, text } = message;
    // Comes before the check of the text, so a message of another role is dropped even when it has
    // none, and doesn't spoil the import.
    if (role !== "user" && role !== "assistant") continue;
    if (!isText(text)) return `${place}.messages[${index}].text 非法`;
    messages.push({ role, text });
  }
  return messages;
}

async function exists(path: string): Promise<boolean> {
  try {
    await access(path);
    return true;
  } catch (failure) {
    // Only a missing file means no. Any other failure is passed on, lest a marker that can't be
    // looked at be taken for one that was never written.
    if ((failure as NodeJS.ErrnoException).code === "ENOENT") return false;
    throw failure;
  }
}

async function writeMarker(marker: string, imported: number): Promise<void> {
  await mkdir(dirname(marker), { recursive: true });
  // The draft lies in the marker's own folder under a name of its own and is renamed when
  // complete, so a write that breaks off leaves no half marker under the real name.
  const draft = `${marker}.${process.pid}.${randomUUID()}.tmp`;
  await writeFile(draft, `${JSON.stringify({ version: 1, imported })}\n`, { mode: 0o600 });
  await rename(draft, marker);
}

const refuse = (error: string): LegacyImportReply => ({ ok: false, error });
