/*
 * Stands in for the WebDAV server with one manifest and a map of files, and can be made to fail at
 * random. The manifest is guarded by a tag that grows with each write, so a client that read an
 * older state can't overwrite a newer one.
 */
import { sha256 } from "../lib/sha256.ts";
import { BrokenDownloadError, type WebdavClient } from "./webdav/client.ts";

const hashes = new Map<string, string>();
/** Small texts stand for files, and come back often. */
export function hashOfText(text: string): string {
  const hash = hashes.get(text) ?? sha256(text);
  hashes.set(text, hash);
  return hash;
}

/** A WebDAV folder in memory, for tests. */
export class PlayedServer {
  #manifest: Blob | undefined;
  #tag = 0;
  readonly #earlier: Blob[] = [];
  readonly #files = new Map<string, string>();
  uploads = 0;
  /** While it is set, the server loses and refuses files, and cuts downloads, now and then. */
  trouble: (() => number) | undefined;
  /**
   * Each call draws anew. A download asks twice, so it breaks in 10% of cases and loses its file
   * for good in another 9%.
   */
  #goesWrong = (): boolean => this.trouble !== undefined && this.trouble() < 0.1;

  client(): Pick<WebdavClient, "get" | "put" | "read" | "replace" | "sizeOf"> {
    return {
      get: async (path, _, expected) => {
        if (this.#goesWrong()) throw new BrokenDownloadError();
        if (this.#goesWrong()) this.#files.delete(path);
        const text = this.#files.get(path);
        if (text === undefined) return { state: "missing" };
        // Without an expected hash nothing matches, so the answer is damaged.
        if (expected?.sha256 !== hashOfText(text)) return { state: "damaged" };
        return { state: "done", etag: "", file: { bytes: text.length }, content: new Blob([text]) };
      },
      sizeOf: async (path) => this.#files.get(path)?.length,
      put: async (path, source) => {
        if (source.kind !== "page") return null;
        // The refused file is neither stored nor counted as an upload.
        if (this.#goesWrong()) return "too-large";
        const text = await source.blob.text();
        this.uploads += 1;
        this.#files.set(path, text);
        return { bytes: text.length, sha256: hashOfText(text) };
      },
      read: async () => {
        const content = this.#manifest ?? null;
        return { content, state: { found: content !== null, etag: `"${this.#tag}"` } };
      },
      replace: async (_, content, __, read) => {
        // If two machines read tag 3 and one writes, the tag becomes 4 and the other is refused.
        // Where no manifest was found, it is enough that there is still none.
        const isSame = read.found === (this.#manifest !== undefined) && (!read.found || read.etag === `"${this.#tag}"`);
        if (isSame) this.#put(content);
        return isSame;
      },
    };
  }

  #put(manifest: Blob): void {
    this.#manifest = manifest;
    this.#tag += 1;
    this.#earlier.push(manifest);
  }

  /**
   * The tag stays as it is, so a tag read before can't fit a manifest written later.
   */
  empty(): void {
    this.#manifest = undefined;
    this.#files.clear();
  }
  /** To the manifest of an earlier day. */
  setBack(random: () => number): void {
    // Nothing happens before the first write. The old manifest gets a new tag, but files lost
    // since don't come back.
    const earlier = this.#earlier[Math.floor(random() * this.#earlier.length)];
    if (earlier !== undefined) this.#put(earlier);
  }
}
