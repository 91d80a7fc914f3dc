import { dropObjectUrl, makeObjectUrl } from "./object-urls.ts";

interface FileContent {
  bytes: Uint8Array;
  record: { mimeType: string };
}

export const fileBlob = ({ bytes, record }: FileContent): Blob =>
  new Blob([bytes as Uint8Array<ArrayBuffer>], { type: record.mimeType });

/**
 * One object URL for each file of the host, whatever revision the asker knows: it is dropped as soon as the host
 * tells that the file changed. Files that are gone are not asked for again until they come back.
 */
export class FileUrlCache {
  #urls = new Map<string, string>();
  #missing = new Set<string>();
  /** Counts the notices of a file, so that a read from before a change is not kept. */
  #notices = new Map<string, number>();

  isMissing(key: string): boolean {
    return this.#missing.has(key);
  }

  add(key: string, content: FileContent): string {
    const url = makeObjectUrl(fileBlob(content));
    this.#urls.set(key, url);
    this.#missing.delete(key);
    return url;
  }

  async resolve(key: string, fallback: string, read: () => Promise<FileContent | null>): Promise<string> {
    for (;;) {
      const cached = this.#urls.get(key);
      if (cached) return cached;
      if (this.#missing.has(key)) return fallback;
      const notices = this.#notices.get(key);
      const content = await read();
      if (notices !== this.#notices.get(key)) continue;
      if (!content) return fallback;
      return this.#urls.get(key) ?? this.add(key, content);
    }
  }

  changed(key: string): void {
    this.#drop(key);
    this.#missing.delete(key);
  }

  gone(key: string): void {
    this.#drop(key);
    this.#missing.add(key);
  }

  #drop(key: string): void {
    const url = this.#urls.get(key);
    if (url) dropObjectUrl(url);
    this.#urls.delete(key);
    this.#notices.set(key, (this.#notices.get(key) ?? 0) + 1);
  }
}
