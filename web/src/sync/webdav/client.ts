import { isHtml, visibleText } from "../../generation/shared/errors.ts";
import type { ExpectedFile, FileTarget } from "../../lib/desktop/sync.ts";
import type { WebdavConfig } from "../../types/ai-config.ts";
import { authorization, fileAddress, folderAddress, segmentsOf } from "./address.ts";
import type { LineFailure, LocalSource, MovedFile, WebdavLines } from "./lines.ts";

type Failure = "testFailed" | "directoryFailed" | "downloadFailed" | "uploadFailed";
type Say = (key: `config.webdav.errors.${ErrorText}`, params?: Record<string, string | number>) => string;
type ErrorText =
  | Failure
  | "urlRequired"
  | "requestTimeout"
  | "downloadTimeout"
  | "connectionFailed"
  | "authenticationFailed"
  | "pathMissing"
  | "responseFailed"
  | "emptyUpload"
  | "endlessList";

const DETAIL_LENGTH = 120;

/** What stood at a path when it was read, so that a later write can tell whether it still does. */
export interface ReadState {
  found: boolean;
  etag: string;
  /** What tells where the server names no tag. */
  content?: Blob | null;
}

/** The server began to answer, and the rest didn't come. */
export class BrokenDownloadError extends Error {
  override name = "BrokenDownloadError";
}

const isSuccess = (status: number) => status >= 200 && status < 300;

/** A file that was written this very second has a weak tag, and later the same one as a strong tag. */
const strong = (etag: string) => etag.replace(/^W\//, "");

function conditionFor({ found, etag }: ReadState): Record<string, string> {
  if (!found) return { "If-None-Match": "*" };
  return etag ? { "If-Match": strong(etag) } : {};
}

export type WebdavClient = ReturnType<typeof createWebdavClient>;

/** Serves one sync: it remembers which folders are there, and they may be deleted before the next. */
export function createWebdavClient(config: WebdavConfig, lines: WebdavLines, say: Say) {
  const folders = new Map<string, Promise<void>>();
  const headers = authorization(config);

  const errorOf = ({ reason, message }: LineFailure): Error => {
    if (reason === "endless") return new Error(say("config.webdav.errors.endlessList"));
    if (reason === "silent") return new Error(say("config.webdav.errors.requestTimeout"));
    if (reason === "silent-download") return new BrokenDownloadError(say("config.webdav.errors.downloadTimeout"));
    if (reason === "cut")
      return new BrokenDownloadError(say("config.webdav.errors.connectionFailed"), { cause: message });
    if (reason === "connection") return new Error(say("config.webdav.errors.connectionFailed"), { cause: message });
    return new Error(message);
  };

  function refusal({ status, detail }: { status: number; detail: string }, failure: Failure): Error {
    if (status === 401 || status === 403) return new Error(say("config.webdav.errors.authenticationFailed"));
    if (status === 404) return new Error(say("config.webdav.errors.pathMissing"));
    const fallback = say(`config.webdav.errors.${failure}`);
    const words = isHtml(detail) ? visibleText(detail.replace(/<title\b[\s\S]*?<\/title>/i, "")) : detail;
    const text = words && ` ${words.slice(0, DETAIL_LENGTH)}`;
    return new Error(say("config.webdav.errors.responseFailed", { fallback, status, detail: text }));
  }

  async function ask(method: string, url: string, more: Record<string, string> = {}) {
    const answer = await lines.ask(method, { url, headers: { ...headers, ...more } });
    if (answer.state === "failed") throw errorOf(answer);
    return answer;
  }

  const look = (url: string) => ask("PROPFIND", url, { Depth: "0" });

  async function make(segments: string[]): Promise<void> {
    if (segments.length > 1) await ensureFolder(segments.slice(0, -1));
    const url = folderAddress(config, segments);
    const answer = await ask("MKCOL", url);
    if (isSuccess(answer.status)) return;
    // Servers refuse to make what is there already.
    if ([405, 423].includes(answer.status) && isSuccess((await look(url)).status)) return;
    throw refusal(answer, "directoryFailed");
  }

  function ensureFolder(segments: string[]): Promise<void> {
    if (segments.length === 0) return Promise.resolve();
    const path = segments.join("/");
    const known = folders.get(path);
    if (known !== undefined) return known;
    const making = make(segments);
    folders.set(path, making);
    making.catch(() => folders.delete(path));
    return making;
  }

  async function ensureParent(path = ""): Promise<void> {
    if (!config.url.trim()) throw new Error(say("config.webdav.errors.urlRequired"));
    await ensureFolder([...segmentsOf(config.directory), ...segmentsOf(path).slice(0, -1)]);
  }

  async function put(path: string, source: LocalSource, mimeType: string, condition: Record<string, string> = {}) {
    if (source.kind === "page" && source.blob.size === 0) throw new Error(say("config.webdav.errors.emptyUpload"));
    await ensureParent(path);
    const type = mimeType || "application/octet-stream";
    const request = { url: fileAddress(config, path), headers: { ...headers, "Content-Type": type, ...condition } };
    return lines.send(request, source);
  }

  async function get(
    path: string,
    target: FileTarget,
    expected?: ExpectedFile,
  ): Promise<MovedFile | { state: "missing" | "damaged" | "unplaced" }> {
    await ensureParent();
    const reply = await lines.fetch({ url: fileAddress(config, path), headers }, target, expected);
    if (reply.state === "failed") throw errorOf(reply);
    if (reply.state !== "refused") return reply;
    if (reply.status === 404) return { state: "missing" };
    throw refusal(reply, "downloadFailed");
  }

  async function read(path: string): Promise<{ content: Blob | null; state: ReadState }> {
    const reply = await get(path, { kind: "page" });
    if (reply.state !== "done") return { content: null, state: { found: false, etag: "" } };
    const content = reply.content?.size ? reply.content : null;
    return { content, state: { found: true, etag: reply.etag, content } };
  }

  /** Whether another machine has written the file since it was read. */
  async function isChanged(path: string, before: ReadState): Promise<boolean> {
    const answer = await ask("HEAD", fileAddress(config, path));
    if (answer.status === 404) return before.found;
    if (isSuccess(answer.status) && !before.found) return true;
    if (isSuccess(answer.status) && answer.etag && before.etag) return strong(answer.etag) !== strong(before.etag);
    const { content, state } = await read(path);
    if (state.found !== before.found || content?.size !== before.content?.size) return true;
    return (await content?.text()) !== (await before.content?.text());
  }

  return {
    /** Makes the user's folder when it is missing. */
    async test(): Promise<void> {
      await ensureParent();
      const answer = await look(folderAddress(config, segmentsOf(config.directory)));
      if (!isSuccess(answer.status)) throw refusal(answer, "testFailed");
    },

    /** A file of media. It counts only when it is the expected one. */
    get,

    /** How long the file at a path is, if there is one and the server says so. */
    async sizeOf(path: string): Promise<number | undefined> {
      const answer = await ask("HEAD", fileAddress(config, path));
      return isSuccess(answer.status) ? answer.bytes : undefined;
    },

    /** What went out, or null when the file can't be read on this machine or is empty. */
    async put(path: string, source: LocalSource, mimeType: string): Promise<MovedFile["file"] | "too-large" | null> {
      const reply = await put(path, source, mimeType);
      if (reply.state === "done") return reply.file;
      if (reply.state === "refused" && reply.status === 413) return "too-large";
      if (reply.state === "refused") throw refusal(reply, "uploadFailed");
      if (reply.state !== "failed" || reply.reason === "file") return null;
      throw errorOf(reply);
    },

    /** A small file that several machines write, with what `replace` wants to know. */
    read,

    /** False when another machine has written the file since it was read: read, merge and write again. */
    async replace(path: string, content: Blob, mimeType: string, before: ReadState): Promise<boolean> {
      const source = { kind: "page", blob: content } as const;
      // Many servers ignore the condition, so nothing else shall lie between the question and the writing.
      await ensureParent(path);
      if (await isChanged(path, before)) return false;
      let reply = await put(path, source, mimeType, conditionFor(before));
      if (reply.state === "refused" && reply.status === 412) {
        if (await isChanged(path, before)) return false;
        // The server takes no such condition, though nothing has changed.
        reply = await put(path, source, mimeType);
      }
      if (reply.state === "refused") throw refusal(reply, "uploadFailed");
      if (reply.state === "failed") throw errorOf(reply);
      return true;
    },
  };
}
