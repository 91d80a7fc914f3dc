import { readFileSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname } from "node:path";

/** How the page looked last: title bar, dialogs and the blank first moment of the next window follow it. */
export interface Look {
  dark: boolean;
  background: string;
}

/** Asks a page for it. */
export const LOOK_EXPRESSION = `({
  dark: document.documentElement.style.colorScheme !== "light",
  background: getComputedStyle(document.body).backgroundColor,
})`;

export function createLookMemory(file: string) {
  let look = readLook(file);
  return {
    get: (): Look | null => look,
    async remember(value: unknown): Promise<void> {
      const next = asLook(value);
      if (!next || (next.dark === look?.dark && next.background === look.background)) return;
      look = next;
      await mkdir(dirname(file), { recursive: true });
      await writeFile(file, JSON.stringify(next));
    },
  };
}

export type LookMemory = ReturnType<typeof createLookMemory>;

function readLook(file: string): Look | null {
  try {
    return asLook(JSON.parse(readFileSync(file, "utf8")));
  } catch {
    return null;
  }
}

/** The colour goes into a style of our own, so only the browser's plain form of an opaque one is taken. */
function asLook(value: unknown): Look | null {
  const { dark, background } = (value ?? {}) as Partial<Look>;
  return typeof dark === "boolean" && /^rgb\([\d., ]+\)$/.test(background ?? "")
    ? { dark, background: background ?? "" }
    : null;
}
