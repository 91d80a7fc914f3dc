/**
 * Plug-ins run in the page: one that hangs while it starts would lock the user out at every start. What is being
 * started is written down first, and what still stands there at the next start stays off.
 */
const KEY = "lumavane:plugins_starting";

function read(): string[] {
  try {
    const ids: unknown = JSON.parse(localStorage.getItem(KEY) ?? "[]");
    return Array.isArray(ids) ? ids.map(String) : [];
  } catch {
    return [];
  }
}
const write = (ids: readonly string[]) => localStorage.setItem(KEY, JSON.stringify(ids));

/** Starts are made one after another, so that an innocent one is never blamed. */
let last: Promise<unknown> = Promise.resolve();

/** A page that can still say goodbye didn't hang. */
if (typeof window !== "undefined") window.addEventListener("pagehide", () => localStorage.removeItem(KEY));

export function whileStarting(id: string, start: () => void | Promise<void>): Promise<void> {
  const run = async () => {
    write([...read(), id]);
    try {
      await start();
      // Its nodes are drawn now: what hangs there hangs the page all the same.
      await new Promise((drawn) => setTimeout(drawn, 50));
    } finally {
      write(read().filter((one) => one !== id));
    }
  };
  const started = last.then(run);
  last = started.catch(() => {});
  return started;
}

/** The plug-ins with which the page died the last time; asked once, at the start. */
export function takeUnfinishedStarts(): string[] {
  const ids = read();
  localStorage.removeItem(KEY);
  return ids;
}
