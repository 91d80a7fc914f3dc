import { randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";

/**
 * The host hears of the window's X only through the page's answer, and a page whose script hangs gives none. A hidden
 * frame of another origin runs in a process of its own: it is asked too, and tells the host.
 */
export interface LeaveWitnesses {
  add(onLeave: () => void): { path: string; remove(): void };
  /** False when no window has this witness. */
  answer(request: IncomingMessage, response: ServerResponse): boolean;
}

const DOCUMENT = `<!doctype html><script>addEventListener("beforeunload", () => navigator.sendBeacon(""))</script>`;

export function createLeaveWitnesses(): LeaveWitnesses {
  const witnesses = new Map<string, () => void>();
  return {
    add(onLeave) {
      const path = `/${randomBytes(24).toString("base64url")}`;
      witnesses.set(path, onLeave);
      return { path, remove: () => void witnesses.delete(path) };
    },
    answer(request, response) {
      const onLeave = witnesses.get(request.url ?? "");
      if (!onLeave) return false;
      if (request.method === "POST") {
        onLeave();
        response.writeHead(204).end();
      } else response.writeHead(200, { "Content-Type": "text/html", "Cache-Control": "no-store" }).end(DOCUMENT);
      return true;
    },
  };
}
