import { newestWrite } from "../newest-write.ts";

/** The browser deletes the page's whole database when one byte of it is damaged. The host keeps copies in files. */
export type TextCopies = Pick<NonNullable<Window["lumavane"]>["textCopies"], "keep" | "read">;

export interface CopiedText {
  /** The host's name for it. */
  name: string;
  /** What the page would store now. */
  current(): string;
  /** The same as bytes, where putting it together would hold up the page. */
  bytes?(): Promise<Uint8Array | undefined>;
  /** A short text of which not even a minute may be lost. */
  atOnce?: boolean;
}

const PAUSE_MS = 60_000;

export interface HostCopy {
  /** Nothing when there is none. Fails while the host can't be asked. */
  read(): Promise<string | undefined>;
  /** The text is being stored anew: the copy follows, at most once a minute or at once. */
  changed(): void;
  /** Settles when the host has the text as it is now. */
  kept(): Promise<void>;
  /** The page goes: the copy follows at once. */
  leave(): void;
}

export function createHostCopy(text: CopiedText, host: TextCopies | undefined): HostCopy | undefined {
  if (!host) return undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isBehind = false;
  const encode = () => new TextEncoder().encode(text.current());
  const send = newestWrite(async () => {
    const bytes = (await text.bytes?.()) ?? encode();
    isBehind = false;
    await host.keep(text.name, bytes);
  });

  function follow(): void {
    stopWaiting();
    send().catch((error) => {
      console.error("[copies]", text.name, error);
      followLater();
    });
  }
  function followLater(): void {
    isBehind = true;
    timer ??= setTimeout(follow, PAUSE_MS);
  }
  function stopWaiting(): void {
    clearTimeout(timer);
    timer = undefined;
  }

  return {
    async read() {
      const bytes = await host.read(text.name);
      return bytes ? new TextDecoder().decode(bytes) : undefined;
    },
    changed() {
      isBehind = true;
      if (text.atOnce) follow();
      else followLater();
    },
    kept: () => send(),
    leave() {
      if (!isBehind) return;
      isBehind = false;
      stopWaiting();
      host.keep(text.name, encode()).catch(followLater);
    },
  };
}
