import { dropObjectUrl, makeObjectUrl } from "./object-urls.ts";

interface FileContent<Record = { mimeType: string }> {
  bytes: Uint8Array | Blob;
  record: Record;
}

export const fileBlob = ({ bytes, record }: FileContent): Blob =>
  new Blob([bytes as Uint8Array<ArrayBuffer> | Blob], { type: record.mimeType });

/**
 * One object URL for each file of the host, whatever revision the asker knows: it is dropped as soon as the host
 * tells that the file changed. Files that are gone are not asked for again until they come back.
 */
export class FileUrlCache<Record extends { mimeType: string }> {
  #urls = new Map<string, string>();
  #missing = new Set<string>();
  #reads = new Map<string, Promise<FileContent<Record> | null>>();
  /** Counts the notices of a file, so that a read from before a change is not kept. */
  #notices = new Map<string, number>();
  /** Counts the times when files were forgotten, which concerns reads on their way too. */
  #forgotten = 0;

  /** The files whose bytes are held for their address. */
  keys(): string[] {
    return [...this.#urls.keys()];
  }

  isMissing(key: string): boolean {
    return this.#missing.has(key);
  }

  /** Whoever asks for a file that is on its way gets what comes: a film takes seconds, and its cover needs it too. */
  read(key: string, read: () => Promise<FileContent<Record> | null>): Promise<FileContent<Record> | null> {
    const onItsWay = this.#reads.get(key);
    if (onItsWay !== undefined) return onItsWay;
    const reading = read().finally(() => {
      if (this.#reads.get(key) === reading) this.#reads.delete(key);
    });
    this.#reads.set(key, reading);
    return reading;
  }

  add(key: string, content: FileContent<Record>): string {
    const url = makeObjectUrl(fileBlob(content));
    this.#urls.set(key, url);
    this.#missing.delete(key);
    return url;
  }

  async resolve(key: string, fallback: string, read: () => Promise<FileContent<Record> | null>): Promise<string> {
    for (;;) {
      const cached = this.#urls.get(key);
      if (cached) return cached;
      if (this.#missing.has(key)) return fallback;
      const [notices, forgotten] = [this.#notices.get(key), this.#forgotten];
      const content = await read();
      if (notices !== this.#notices.get(key) || forgotten !== this.#forgotten) continue;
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

  /** Lets go of what nobody has looked after, or nobody will from now on: it is read again when it is needed. */
  forget(isMeant: (key: string) => boolean): void {
    this.#forgotten += 1;
    this.#reads.clear();
    for (const key of [...this.#urls.keys(), ...this.#missing]) if (isMeant(key)) this.changed(key);
  }

  #drop(key: string): void {
    const url = this.#urls.get(key);
    if (url) dropObjectUrl(url);
    this.#urls.delete(key);
    this.#reads.delete(key);
    this.#notices.set(key, (this.#notices.get(key) ?? 0) + 1);
  }
}
