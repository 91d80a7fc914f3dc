import { mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { TEXT_COPIES } from "#lib/desktop/text-copies.ts";
import { SerialQueues } from "#lib/serial-queues.ts";
import { isMissingError, publish, removeLeftovers, stageContent } from "../assets/files.ts";
import { rename } from "../busy-files.ts";
import type { HostContext } from "../context.ts";

const NAME = /^[a-z][a-z-]*$/;
const READS = 3;
/** What each page gets before it starts: it reads them at once, and must not wait. */
const SETTINGS = "settings";

function nameOf(value: unknown): string {
  if (typeof value !== "string" || !NAME.test(value)) throw new Error("invalid_text_copy");
  return value;
}

function bytesOf(value: unknown): Uint8Array {
  if (!(value instanceof Uint8Array)) throw new Error("invalid_text_copy");
  return value;
}

interface KeptTexts {
  settings(): string | undefined;
  stop(): Promise<void>;
}

/** Keeps the copies in the data folder, a file each. Some hold the user's keys: nobody else may read them. */
export async function startTextCopies({ shell, door }: HostContext): Promise<KeptTexts> {
  const folder = join(shell.userDataDir, "copies");
  const place = (name: string) => join(folder, `${name}.json`);
  const queues = new SerialQueues();
  const writes = new Set<Promise<void>>();

  function keep(name: string, bytes: Uint8Array): Promise<void> {
    const write = queues.run(name, async () => {
      await mkdir(folder, { recursive: true, mode: 0o700 });
      await publish(await stageContent(place(name), bytes, 0o600));
      if (name === SETTINGS) settings = bytes;
    });
    const settled = write.catch(() => {}).then(() => void writes.delete(settled));
    writes.add(settled);
    return write;
  }

  /** A copy that can't be read is put aside: whoever hears that there is none soon writes a new one. */
  async function read(name: string): Promise<Uint8Array | null> {
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await readFile(place(name));
      } catch (error) {
        if (isMissingError(error)) return null;
        console.error("[copies]", error);
        if (attempt === READS) break;
        await pause(100);
      }
    }
    await rename(place(name), join(folder, `${name}.unreadable.${Date.now()}.json`));
    return null;
  }

  let aside: Promise<string> | undefined;
  /** All texts that can't be read ask for it. One time must do: what doesn't help then would fill the disk. */
  function setDatabaseAside(isOpen: boolean): Promise<string> {
    aside ??= shell.setDatabaseAside(isOpen).catch((error) => {
      aside = undefined;
      throw error;
    });
    return aside;
  }

  let settings = await read(SETTINGS).catch((error) => void console.error("[copies]", error));
  removeLeftovers(folder).catch((error) => {
    if (!isMissingError(error)) console.error("[copies]", error);
  });
  const removers = [
    door.handle(
      TEXT_COPIES.keep,
      ([name, bytes]) => [nameOf(name), bytesOf(bytes)],
      ([name, bytes]) => keep(name, bytes),
    ),
    door.handle(
      TEXT_COPIES.read,
      ([name]) => [nameOf(name)],
      ([name]) => queues.run(name, () => read(name)),
    ),
    door.handle(
      TEXT_COPIES.setDatabaseAside,
      ([isOpen]) => [isOpen === true],
      ([isOpen]) => setDatabaseAside(isOpen),
    ),
  ];
  return {
    settings: () => (settings ? Buffer.from(settings).toString() : undefined),
    async stop() {
      for (const remove of removers) remove();
      // The last ones came as the page closed.
      await Promise.all(writes);
    },
  };
}
