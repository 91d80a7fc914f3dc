/*
 * Runs an HTTP server on the loopback address that plays outside services for tests. A message is
 * read into a plain record, then offered to the log, the queue control, the task and scene
 * controls, the queued replies and at last the services in order; the first reply found is sent.
 * Handlers return undefined for what is not theirs, so their order matters where paths overlap.
 * The log and the queue belong to one call of startStandIns, while an error on the way to a reply
 * becomes a 500 with its message.
 */
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { zstdDecompressSync } from "node:zlib";
import type { FormPart, StandInReply, StandInRequest, StandInService } from "./contract.ts";
import { film, makePicture, tone } from "./media.ts";
import { services } from "./services.ts";
import { taskControl } from "./tasks.ts";
import { sceneControl } from "./text-model.ts";

export interface StandIns {
  url: string;
  /**
   * The live log, not a copy: it goes on growing while the server runs.
   */
  requests: readonly StandInRequest[];
  close(): Promise<void>;
}

interface Options {
  port?: number;
  /** Asked before all others. */
  first?: StandInService;
  onRequest?: (request: StandInRequest) => void;
}

/**
 * Lets the platform's Response parse the form, which needs the full content type because the
 * boundary stands in it. Files become base64, while size counts their bytes before that. The parts
 * keep the order of the form.
 */
async function formParts(body: Buffer<ArrayBuffer>, type: string): Promise<FormPart[]> {
  const form = await new Response(body, { headers: { "content-type": type } }).formData();
  const parts = [...form].map(async ([name, value]): Promise<FormPart> => {
    if (typeof value === "string") return { name, value };
    const base64 = Buffer.from(await value.arrayBuffer()).toString("base64");
    return { name, filename: value.name, type: value.type, size: value.size, base64 };
  });
  return Promise.all(parts);
}

async function readBody(message: IncomingMessage): Promise<unknown> {
  const chunks: Buffer[] = [];
  for await (const chunk of message) chunks.push(chunk as Buffer);
  const sent = Buffer.concat(chunks);
  const body = message.headers["content-encoding"] === "zstd" ? zstdDecompressSync(sent) : sent;
  const type = message.headers["content-type"] ?? "";
  // Forms are parsed from the bytes, before decoding as UTF-8 could spoil the files in them.
  if (type.startsWith("multipart/")) return formParts(body, type);
  const text = body.toString("utf8");
  // An empty JSON body stays an empty text instead of failing in the parser; broken JSON throws
  // and so ends as a 500.
  return type.includes("json") && text ? JSON.parse(text) : text;
}

async function read(message: IncomingMessage): Promise<StandInRequest> {
  // Dropping the prefix lets "/closed/v1/videos" reach the same service as "/v1/videos". The base
  // address only makes a bare path parseable.
  const { pathname, searchParams } = new URL((message.url ?? "/").replace(CLOSED, ""), "http://stand-in");
  const headers = Object.fromEntries(Object.entries(message.headers).map(([name, value]) => [name, String(value)]));
  // The log, the queue, the scenes and the tasks are all told apart by this key. "Bearer abc" and
  // "Key abc" both give "abc".
  const key = headers["x-goog-api-key"] ?? headers.authorization?.replace(/^(?:Bearer|Key) /, "") ?? "";
  return {
    method: message.method ?? "GET",
    path: pathname,
    query: Object.fromEntries(searchParams),
    headers,
    key,
    body: await readBody(message),
  };
}

const media: StandInService = ({ path, query: { of: text = "" } }) => {
  if (path === "/media/film.mp4") return { headers: { "content-type": "video/mp4" }, body: film(text) };
  if (path === "/media/tone.mp3") return { headers: { "content-type": "audio/mpeg" }, body: tone() };
  if (path === "/media/picture.png") return { headers: { "content-type": "image/png" }, body: makePicture(text) };
  return undefined;
};

/** Below this path the same services know no questions of pages, and don't let them read their answers. */
const CLOSED = /^\/closed(?=\/)/;

/** Any page may ask, as with services that are made to be asked from pages. */
const crossOrigin = ({ url = "", headers }: IncomingMessage): Record<string, string> =>
  CLOSED.test(url)
    ? {}
    : {
        "access-control-allow-origin": "*",
        "access-control-allow-methods": "*",
        "access-control-allow-headers": headers["access-control-request-headers"] ?? "*",
        "access-control-allow-private-network": "true",
        "access-control-expose-headers": "*",
      };

async function send(response: ServerResponse, shared: Record<string, string>, reply: StandInReply): Promise<void> {
  const { status = 200, headers = {}, body = "", pause, lost } = reply;
  // Both "late" and "cut" destroy the connection without an answer, "late" after 600 milliseconds.
  // Another value that is set leaves the connection open and silent.
  if (lost === "late") await wait(600);
  if (lost === "cut" || lost === "late") response.destroy();
  if (lost) return;
  const raw = typeof body === "string" || Buffer.isBuffer(body);
  // A list is sent piece by piece only under exactly this content type; otherwise it goes out as
  // JSON.
  const stream = Array.isArray(body) && headers["content-type"] === "text/event-stream";
  const type = raw || stream ? undefined : { "content-type": "application/json" };
  if (!stream && pause) await wait(pause);
  // Browsers repeat a request by themselves when a connection that they kept is cut.
  response.writeHead(status, { connection: "close", ...shared, ...type, ...headers });
  if (!stream) {
    response.end(raw ? body : JSON.stringify(body));
    return;
  }
  // Here the pause falls after each piece, 5 milliseconds if none is given. A client that has gone
  // ends the loop early.
  for (const piece of body as string[]) {
    if (response.destroyed) return;
    response.write(piece);
    await wait(pause ?? 5);
  }
  response.end();
}

/**
 * Plays the outside services on this machine and logs what they are asked. Tests read the log of one key at
 * "/__log", queue the next answers for a key at "/__next", and plan what
 * a text model does at "/__scenes".
 */
export async function startStandIns({ port = 0, first, onRequest }: Options = {}): Promise<StandIns> {
  const requests: StandInRequest[] = [];
  const queued: { key: string; reply: StandInReply }[] = [];

  const answer = async (message: IncomingMessage, origin: string): Promise<StandInReply> => {
    // Preflights are answered before the body is read, and don't reach the log or use up a queued
    // reply.
    if (message.method === "OPTIONS") return { status: CLOSED.test(message.url ?? "") ? 405 : 204 };
    const request = await read(message);
    if (request.path === "/__log") return { body: requests.filter(({ key }) => key === request.query.key) };
    if (request.path === "/__next") {
      queued.push(request.body as (typeof queued)[number]);
      return { status: 204 };
    }
    // Control requests return before the log is written, so tests see only what was asked of the
    // services.
    const controlled = taskControl(request, origin) ?? sceneControl(request);
    if (controlled) return controlled;
    requests.push(request);
    onRequest?.(request);
    const next = queued.findIndex(({ key }) => key === request.key);
    // Taking the reply out makes it serve once. With replies queued for A, B, A, the key A gets
    // the first, then the third, and B's stays.
    if (next >= 0) return queued.splice(next, 1)[0]?.reply ?? {};
    for (const service of [...(first ? [first] : []), media, ...services]) {
      const reply = service(request, origin);
      if (reply) return reply;
    }
    return { status: 404 };
  };

  const server = createServer((message, response) => {
    // Result addresses are built on the host that the client itself used, so it can reach them
    // again.
    const origin = `http://${message.headers.host}`;
    answer(message, origin)
      .catch((error: unknown): StandInReply => ({ status: 500, body: { error: { message: String(error) } } }))
      .then((reply) => send(response, crossOrigin(message), reply))
      .catch(console.error);
  });
  // A port that can't be had rejects the start. Port 0 lets the system choose a free one, which is
  // why the address is read back afterwards.
  await new Promise<void>((resolve, reject) => server.once("error", reject).listen(port, "127.0.0.1", resolve));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    close: () =>
      new Promise((resolve, reject) => {
        server.close((error) => (error ? reject(error) : resolve()));
        // Closing waits for open connections, so these are ended too; otherwise a slow stream
        // would hold up the promise.
        server.closeAllConnections();
      }),
  };
}
