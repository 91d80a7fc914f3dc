import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { createReadStream } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { extname, join, sep } from "node:path";
import { type WebSocket, WebSocketServer } from "ws";
import { contentPolicy, PERMISSIONS_POLICY } from "./content-policy.ts";
import { createLeaveWitnesses } from "./leave-witness.ts";
import { createParcels, type Parcels } from "./parcels.ts";

/** The host's own server: the files of the page, and one connection for the channels of each page. */
export interface PageServer {
  /** Where the file for an address of the page's origin lies; nobody else knows this address. */
  locate(pathAndQuery: string): string;
  /** A new address for the connection of one window, answered for pages of this origin only. */
  admit(origin: string, connect: Connect): { address: string; revoke(): void };
  /** The address of a frame that tells when its window is asked to go. */
  witness(onLeave: () => void): { address: string; revoke(): void };
}

type Connect = (socket: WebSocket, parcels: Parcels) => void;

export interface PageServerOptions {
  /** The built page. */
  folder: string;
  /** The page's own origin, which the browser never asks for itself. */
  origin: string;
}

const TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json; charset=utf-8",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".webp": "image/webp",
  ".ico": "image/x-icon",
  ".woff2": "font/woff2",
  ".wasm": "application/wasm",
  ".mp4": "video/mp4",
  ".mp3": "audio/mpeg",
};

/** Whole films cross in one message. */
const MAX_MESSAGE_BYTES = 2 ** 31 - 1;

export async function startPageServer(options: PageServerOptions): Promise<PageServer> {
  const secret = randomBytes(24).toString("base64url");
  const admitted = new Map<string, { origin: string; connect: Connect; parcels: Parcels }>();
  const witnesses = createLeaveWitnesses();
  const server = createServer((request, response) => {
    if (witnesses.answer(request, response)) return;
    const path = request.url ?? "";
    if (path.startsWith(`/${secret}/`)) void answer(path.slice(secret.length + 1), response);
    else answerParcel(path, request, response).catch(() => response.destroy());
  });
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_MESSAGE_BYTES, perMessageDeflate: false });

  server.on("upgrade", (request: IncomingMessage, socket, head) => {
    const page = admitted.get(request.url ?? "");
    if (page && request.headers.origin === page.origin) {
      sockets.handleUpgrade(request, socket, head, (accepted) => page.connect(accepted, page.parcels));
    } else socket.end("HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n");
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;

  async function answer(pathAndQuery: string, response: ServerResponse): Promise<void> {
    const path = fileOf(pathAndQuery);
    try {
      if (path === "/index.html") return await answerPage(response);
      const file = path && join(options.folder, path);
      if (!file?.startsWith(options.folder + sep) || !(await stat(file)).isFile()) return end(response, 404);
      response.writeHead(200, {
        "Content-Type": TYPES[extname(file)] ?? "application/octet-stream",
        "Cache-Control": path.startsWith("/assets/") ? "max-age=31536000, immutable" : "no-cache",
        "X-Content-Type-Options": "nosniff",
      });
      createReadStream(file)
        .on("error", () => response.destroy())
        .pipe(response);
    } catch {
      end(response, 404);
    }
  }

  async function answerParcel(path: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const name = path.slice(path.lastIndexOf("/") + 1);
    const page = admitted.get(path.slice(0, -name.length - 1));
    if (!page || request.headers.origin !== page.origin) return end(response, 404);
    response.setHeader("Access-Control-Allow-Origin", page.origin);
    await page.parcels.answer(name, request, response);
  }

  async function answerPage(response: ServerResponse): Promise<void> {
    const html = await readFile(join(options.folder, "index.html"), "utf8");
    // Seen from the browser's policy, a file comes from where it was fetched, not from the page's origin.
    const policy = contentPolicy(html, [options.origin, `http://127.0.0.1:${port}`]);
    response.setHeader("Content-Security-Policy", policy);
    response.setHeader("Permissions-Policy", PERMISSIONS_POLICY);
    end(response, 200, TYPES[".html"], html);
  }

  return {
    locate: (pathAndQuery) => `http://127.0.0.1:${port}/${secret}${pathAndQuery}`,
    admit(origin, connect) {
      const path = `/${randomBytes(24).toString("base64url")}`;
      admitted.set(path, { origin, connect, parcels: createParcels() });
      return { address: `ws://127.0.0.1:${port}${path}`, revoke: () => void admitted.delete(path) };
    },
    witness(onLeave) {
      const { path, remove } = witnesses.add(onLeave);
      return { address: `http://127.0.0.1:${port}${path}`, revoke: remove };
    },
  };
}

/** The path of a file inside the page's folder, or an empty text for an address that is none. */
function fileOf(pathAndQuery: string): string {
  try {
    const path = decodeURIComponent(pathAndQuery.split("?", 1)[0] ?? "");
    return path === "/" ? "/index.html" : path;
  } catch {
    return "";
  }
}

function end(response: ServerResponse, status: number, type = "text/plain", body = ""): void {
  response.writeHead(status, {
    "Content-Type": type,
    "Cache-Control": "no-store",
    "X-Content-Type-Options": "nosniff",
  });
  response.end(body);
}
