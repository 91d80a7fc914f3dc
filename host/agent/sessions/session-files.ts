import { randomUUID } from "node:crypto";
import { createReadStream, type Stats } from "node:fs";
import { open, readdir, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { fieldsOf, isFilledText, isText } from "#lib/agent/plain.ts";
import { UNNAMED_SESSION } from "#lib/agent/session.ts";
import type { AgentSessionScope, AgentSessionSummary } from "#lib/desktop/agent.ts";
import { rm } from "../../busy-files.ts";
import { messageOf } from "../../channels.ts";
import { type SessionHeader, SessionLines, type StoredEntry } from "./entry-rules.ts";
import { type Summary, SummaryFile } from "./summary-file.ts";
import { makeOwnFolder } from "./working-folder.ts";

export const unknownSession = (sessionId: string) => new Error(`Agent 会话不存在：${sessionId}`);

/** The canvas that a conversation belongs to. */
export const SCOPE_ENTRY = "lumavane.session-scope";
const METADATA = "lumavane.session-metadata";
const WORKSPACE = "lumavane.session-workspace";

export interface StoredSession extends AgentSessionSummary {
  file: string;
  /** The folder in which it works, or none. */
  workspacePath?: string;
}
export interface UnreadableFile {
  file: string;
  error: string;
}
export interface NewSession {
  scope: AgentSessionScope;
  title?: string;
  sessionId?: string;
  workspacePath?: string;
  /** Of a conversation that comes from elsewhere, with the times that it had there. */
  history?: { createdAt: number; updatedAt: number; messages: object[] };
}

interface Reading {
  size: number;
  changed: number;
  session: Promise<StoredSession>;
}

/** The conversations of one folder, a file each. Files that break the rules are reported and never touched. */
export class SessionFiles {
  readonly folder: string;
  #readings = new Map<string, Reading>();
  #summaries: SummaryFile;
  #loading: Promise<void> | undefined;

  constructor(folder: string, restMs?: number) {
    this.folder = folder;
    this.#summaries = new SummaryFile(folder, restMs);
  }

  async create({ scope, title, sessionId = randomUUID(), workspacePath, history }: NewSession): Promise<StoredSession> {
    const timestamp = new Date().toISOString();
    const file = join(this.folder, `${timestamp.replace(/[:.]/g, "-")}_${sessionId}.jsonl`);
    const header: SessionHeader = { type: "session", version: 3, id: sessionId, timestamp, cwd: this.folder };
    const entries = [
      custom(SCOPE_ENTRY, { projectId: scope.projectId, canvasId: scope.canvasId }),
      ...(workspacePath ? [custom(WORKSPACE, { path: workspacePath })] : []),
      { type: "session_info", name: title?.trim() || UNNAMED_SESSION },
      ...(history ? [custom(METADATA, { createdAt: history.createdAt, updatedAt: history.updatedAt })] : []),
      ...(history?.messages ?? []).map((message) => ({ type: "message", message })),
    ];
    const lines = [header, ...chained(entries, timestamp)].map((line) => `${JSON.stringify(line)}\n`);
    await makeOwnFolder(this.folder);
    const made = await open(file, "wx", 0o600);
    try {
      await made.writeFile(lines.join(""));
    } catch (failure) {
      // For want of room, say. What is left of it would be listed as unreadable for ever.
      await rm(file);
      throw failure;
    } finally {
      await made.close();
    }
    return this.#summaryOf(file);
  }

  /** The newest first. */
  async list(): Promise<{ sessions: StoredSession[]; unreadable: UnreadableFile[] }> {
    const sessions: StoredSession[] = [];
    const unreadable: UnreadableFile[] = [];
    const files = (await this.#names()).map((name) => join(this.folder, name));
    this.#loading ??= this.#load();
    await this.#loading;
    const present = new Set(files);
    for (const file of this.#readings.keys()) if (!present.has(file)) this.#readings.delete(file);
    // At the same time for all: one after another, hundreds take longer than they need.
    const before = async (file: string) => this.#readBefore(file, await stat(file))?.session;
    const known = await Promise.all(files.map((file) => before(file).catch(() => undefined)));
    for (const [index, file] of files.entries()) {
      try {
        sessions.push(known[index] ?? (await this.#summaryOf(file)));
      } catch (failure) {
        unreadable.push({ file, error: messageOf(failure) });
      }
    }
    return { sessions: sessions.sort(newestFirst), unreadable };
  }

  /** Of several files with one id the last one that was written to. */
  async find(sessionId: string): Promise<StoredSession> {
    const { sessions, unreadable } = await this.list();
    const found = sessions.find((session) => session.sessionId === sessionId);
    if (found) return found;
    throw unreadable[0] ? new Error(unreadable[0].error) : unknownSession(sessionId);
  }

  /** The conversation as it stands: from its beginning to the last entry, without abandoned branches. */
  async readBranch(file: string): Promise<StoredEntry[]> {
    const entries = new Map<string, StoredEntry>();
    let last: StoredEntry | undefined;
    await readEntries(file, (entry) => {
      entries.set(entry.id, entry);
      last = entry;
    });
    const branch: StoredEntry[] = [];
    for (let entry = last; entry; entry = entries.get(entry.parentId ?? "")) branch.push(entry);
    return branch.reverse();
  }

  async #names(): Promise<string[]> {
    try {
      return (await readdir(this.folder)).filter((name) => name.endsWith(".jsonl"));
    } catch (failure) {
      if ((failure as NodeJS.ErrnoException).code === "ENOENT") return [];
      throw failure;
    }
  }

  /** What earlier starts have read. */
  async #load(): Promise<void> {
    for (const [name, { size, changed, ...session }] of (await this.#summaries.read()) ?? []) {
      const file = join(this.folder, name);
      if (!this.#readings.has(file)) {
        this.#readings.set(file, { size, changed, session: Promise.resolve(atRest({ ...session, file })) });
      }
    }
  }

  async #summariesNow(): Promise<Record<string, Summary>> {
    const entries = [...this.#readings].map(async ([path, { size, changed, session }]) => {
      const { file: _, status: _s, hasUnfinishedOperation: _h, ...summary } = await session;
      return [basename(path), { size, changed, ...summary }] as const;
    });
    // One that can't be read is tried again at the next look.
    const read = await Promise.allSettled(entries);
    return Object.fromEntries(read.flatMap((one) => (one.status === "fulfilled" ? [one.value] : [])));
  }

  /** Files only grow, so one of the same size and time is still the same. */
  #readBefore(file: string, { size, mtimeMs }: Stats): Reading | undefined {
    const known = this.#readings.get(file);
    return known?.size === size && known.changed === mtimeMs ? known : undefined;
  }

  async #summaryOf(file: string): Promise<StoredSession> {
    const found = await stat(file);
    const known = this.#readBefore(file, found);
    if (known) return known.session;
    const { size, mtimeMs: changed } = found;
    const session = summarize(file);
    this.#readings.set(file, { size, changed, session });
    try {
      const summary = await session;
      this.#summaries.keep(() => this.#summariesNow());
      return summary;
    } catch (failure) {
      // What stood in its way may be gone at the next look, without a change of the file.
      this.#readings.delete(file);
      // It may have been read while its last line was being written.
      if ((await stat(file)).size !== size) return this.#summaryOf(file);
      throw failure;
    }
  }
}

export const newestFirst = (a: AgentSessionSummary, b: AgentSessionSummary): number =>
  b.updatedAt - a.updatedAt || b.createdAt - a.createdAt || a.sessionId.localeCompare(b.sessionId);

const custom = (customType: string, data: object) => ({ type: "custom", customType, data });

function chained(entries: { type: string }[], timestamp: string): object[] {
  let parentId: string | null = null;
  return entries.map(({ type, ...fields }) => {
    const entry = { type, id: randomUUID(), parentId, timestamp, ...fields };
    parentId = entry.id;
    return entry;
  });
}

const atRest = (session: Omit<StoredSession, "status" | "hasUnfinishedOperation">): StoredSession => ({
  ...session,
  status: "idle",
  hasUnfinishedOperation: false,
});

async function summarize(file: string): Promise<StoredSession> {
  let scope: AgentSessionScope = { projectId: "", canvasId: "" };
  let title: string = UNNAMED_SESSION;
  let latest = 0;
  let times: Record<string, unknown> = {};
  let workspacePath: string | undefined;
  const { id, timestamp } = await readEntries(file, (entry) => {
    latest = Math.max(latest, Date.parse(entry.timestamp));
    if (entry.type === "session_info" && isFilledText(entry.name)) title = entry.name;
    const data = fieldsOf(entry.data);
    if (entry.type !== "custom" || !data) return;
    const { projectId, canvasId } = data;
    if (entry.customType === SCOPE_ENTRY && isText(projectId) && isText(canvasId)) scope = { projectId, canvasId };
    if (entry.customType === METADATA) times = data;
    if (entry.customType === WORKSPACE && isText(data.path)) workspacePath ??= data.path;
  });
  const started = Date.parse(timestamp);
  const time = (value: unknown, otherwise: number) => (Number.isFinite(value) ? (value as number) : otherwise);
  return atRest({
    sessionId: id,
    title,
    scope,
    createdAt: time(times.createdAt, started),
    updatedAt: time(times.updatedAt, Math.max(started, latest)),
    file,
    ...(workspacePath ? { workspacePath } : {}),
  });
}

async function readEntries(file: string, take: (entry: StoredEntry) => void): Promise<SessionHeader> {
  const lines = new SessionLines();
  const check = (line: string) => {
    try {
      const entry = lines.read(line);
      if (entry) take(entry);
    } catch (failure) {
      throw new Error(`${file} is not a valid lumavane session file: ${messageOf(failure)}`);
    }
  };
  try {
    for await (const line of linesOf(file)) check(line);
  } catch (failure) {
    throw (failure as NodeJS.ErrnoException).code
      ? new Error(`Unable to read ${file}: ${messageOf(failure)}`)
      : failure;
  }
  if (!lines.header) throw new Error(`${file} is not a valid lumavane session file: the file has no session header`);
  return lines.header;
}

const LINE_END = 10;
const PIECE = 256 * 1024;

/** Piece by piece, so that the host goes on while a file full of pictures is read. Node's own line reader also splits at U+2028, which texts may hold. */
async function* linesOf(file: string): AsyncGenerator<string> {
  let begun: Buffer[] = [];
  for await (const piece of createReadStream(file, { highWaterMark: PIECE }) as AsyncIterable<Buffer>) {
    let start = 0;
    for (let end = piece.indexOf(LINE_END); end !== -1; end = piece.indexOf(LINE_END, start)) {
      yield textOf(Buffer.concat([...begun, piece.subarray(start, end)]));
      begun = [];
      start = end + 1;
    }
    begun.push(piece.subarray(start));
  }
  yield textOf(Buffer.concat(begun));
}

const PICTURE = '"type":"image","data":"';

/** Without pictures. They are for the model alone and make up most of a file: reading them as text takes seconds. */
function textOf(line: Buffer): string {
  const kept: Buffer[] = [];
  let from = 0;
  for (let at = line.indexOf(PICTURE); at !== -1; at = line.indexOf(PICTURE, from)) {
    const start = at + PICTURE.length;
    const end = line.indexOf('"', start);
    if (end === -1) break;
    kept.push(line.subarray(from, start));
    from = end;
  }
  return Buffer.concat([...kept, line.subarray(from)]).toString();
}
