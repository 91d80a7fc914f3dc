import { createHash } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { buffer } from "node:stream/consumers";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Program } from "../support/program.ts";

const FILM = Buffer.alloc(20_000_000, "film");

/** A service that says what it got, and has one large file. */
let service: Server;
let origin: string;
let program: Program;
const requests: { path?: string; body: Buffer }[] = [];
let cutOff = 0;

beforeAll(async () => {
  service = createServer(async (request: IncomingMessage, response) => {
    response.on("close", () => {
      if (!response.writableEnded) cutOff += 1;
    });
    if (request.url === "/slow") return;
    requests.push({ path: request.url, body: await buffer(request) });
    response.statusCode = request.url === "/missing" ? 404 : 200;
    response.end(request.url === "/film" ? FILM : "nope");
  }).listen(0, "127.0.0.1");
  await once(service, "listening");
  origin = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;
  program = await Program.start({ env: { REMOTE_MEDIA_ORIGIN: origin } });
});
afterAll(async () => {
  await program?.dispose();
  service.closeAllConnections();
  service.close();
});

test("the host fetches for the page, and says why when it doesn't", async () => {
  const page = await program.page();
  const fetchThrough = (id: string, url: string) =>
    page.evaluate((request) => window.lumavane?.agent.fetch(request), { id, url });
  expect(await fetchThrough("1", `${origin}/missing`)).toMatchObject({ status: 404, body: "nope" });
  expect(await fetchThrough("2", "http://me:secret@example.com/")).toEqual({ id: "2", error: "invalid_fetch_url" });
});

test("films go out and come in unchanged", async () => {
  const page = await program.page();
  const hash = await page.evaluate(
    async ({ service, size }) => {
      const fetchThrough = window.lumavane?.agent.fetch;
      const body = new Uint8Array(size).fill(7);
      await fetchThrough?.({ id: "out", url: `${service}/upload`, method: "POST", body });
      const film = await fetchThrough?.({ id: "in", url: `${service}/film`, responseType: "bytes" });
      const bytes = film && "bytes" in film ? (film.bytes as Uint8Array<ArrayBuffer>) : new Uint8Array();
      return [...new Uint8Array(await crypto.subtle.digest("SHA-256", bytes))];
    },
    { service: origin, size: FILM.length },
  );
  expect(requests.find(({ path }) => path === "/upload")?.body.equals(Buffer.alloc(FILM.length, 7))).toBe(true);
  expect(hash).toEqual([...createHash("sha256").update(FILM).digest()]);
});

test("a reload ends what the page was fetching", async () => {
  const page = await program.page();
  await page.evaluate((url) => void window.lumavane?.agent.fetch({ id: "slow", url }), `${origin}/slow`);
  await page.waitForTimeout(300);
  expect(cutOff).toBe(0);
  await page.reload();
  await expect.poll(() => cutOff).toBe(1);
  expect(await page.evaluate(() => window.lumavane?.appRelease.getState())).toHaveProperty("status");
});
