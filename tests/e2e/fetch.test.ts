import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { gzipSync } from "node:zlib";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { FetchProxyRequest } from "../../web/src/lib/desktop/network.ts";
import { Program } from "../support/program.ts";

const FILM_BYTES = 20_000_000;

/** Repeats after 251 bytes, so a piece that is lost or moved shows. */
const film = new Uint8Array(FILM_BYTES).map((_, index) => index % 251);
const server = createServer(async (request, response) => {
  if (request.url === "/slow") return server.emit("slow", response);
  if (request.url === "/film") return response.end(film);
  if (request.url === "/bomb") return sendBomb(response);
  // A service elsewhere that leads to this machine.
  if (request.headers.host === "models.test") return response.writeHead(302, { location: `${origin}/film` }).end();
  if (request.method !== "POST") return response.writeHead(404).end("nope");
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  response.end(Buffer.concat(chunks).equals(film) ? "the same film" : "another film");
});

// It is the program's proxy too, so it can play services elsewhere.
server.on("connect", (_request, socket) => {
  socket.write("HTTP/1.1 200 OK\r\n\r\n");
  server.emit("connection", socket);
});

/** Ten megabytes that unpack to ten gigabytes. */
function sendBomb(response: ServerResponse): void {
  const zeros = gzipSync(Buffer.alloc(2 ** 26));
  response.writeHead(200, { "Content-Encoding": "gzip" });
  for (let parts = 0; parts < 160; parts += 1) response.write(zeros);
  response.end();
}

let origin: string;
let program: Program;
beforeAll(async () => {
  await once(server.listen(0, "127.0.0.1"), "listening");
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  program = await Program.start({ env: { http_proxy: origin } });
});
afterAll(async () => {
  await program?.dispose();
  server.closeAllConnections();
  server.close();
});

const ask = async (request: Partial<FetchProxyRequest>) =>
  (await program.page()).evaluate((value) => window.lumavane?.agent.fetch({ id: "a", url: "", ...value }), request);

test("the page gets answers of any server through the host, and refusals with their reason", async () => {
  expect(await ask({ url: `${origin}/none` })).toMatchObject({ status: 404, body: "nope" });
  expect(await ask({ url: origin.replace("//", "//me:pw@") })).toEqual({ id: "a", error: "invalid_fetch_url" });
});

test("a service elsewhere gets nothing from this machine, and a small packed answer can't fill the memory", async () => {
  const asked = vi.fn();
  server.on("request", ({ headers }) => asked(headers.host));
  for (const responseType of ["bytes", undefined] as const) {
    expect(await ask({ url: "http://models.test/", responseType })).toHaveProperty("error");
  }
  expect(asked.mock.calls.flat()).toEqual(["models.test", "models.test"]);
  expect(await ask({ url: `${origin}/bomb` })).toEqual({ id: "a", error: "The answer unpacks to more than 512 MB" });
  expect(await ask({ url: `${origin}/none` })).toMatchObject({ status: 404 });
});

test("a whole film goes out and comes in unchanged", async () => {
  const page = await program.page();
  const seen = await page.evaluate(
    async ({ base, length }) => {
      const send = (request: Partial<FetchProxyRequest>) =>
        window.lumavane?.agent.fetch({ id: crypto.randomUUID(), url: base, ...request });
      const body = new Uint8Array(length).map((_, index) => index % 251);
      const sent = await send({ method: "POST", body });
      const got = await send({ url: `${base}/film`, responseType: "bytes" });
      const bytes = got && "bytes" in got ? got.bytes : undefined;
      return { answer: sent && "body" in sent && sent.body, same: bytes?.every((byte, index) => byte === body[index]) };
    },
    { base: origin, length: FILM_BYTES },
  );
  expect(seen).toEqual({ answer: "the same film", same: true });
});

test("a request that is ended while its film is on the way never goes out", async () => {
  const page = await program.page();
  const wentOut = (response: ServerResponse) => response.end("It went out");
  server.on("slow", wentOut);
  const reply = await page.evaluate(
    async ({ url, length }) => {
      const answer = window.lumavane?.agent.fetch({ id: "ended", url, method: "POST", body: new Uint8Array(length) });
      await window.lumavane?.agent.abortFetch("ended");
      return answer;
    },
    { url: `${origin}/slow`, length: FILM_BYTES },
  );
  server.off("slow", wentOut);
  expect(reply).toMatchObject({ id: "ended", error: expect.any(String) });
});

test("a request ends with the page that asked", async () => {
  const page = await program.page();
  const arrived = once(server, "slow");
  await page.evaluate((url) => void window.lumavane?.agent.fetch({ id: "slow", url }), `${origin}/slow`);
  const [response] = await arrived;
  const ended = once(response, "close");
  await page.reload();
  await ended;
  expect(await page.evaluate(() => window.lumavane?.appRelease.getState())).toHaveProperty("status");
});
