import { createHash } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { buffer } from "node:stream/consumers";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Program } from "../support/program.ts";

const LARGE = 100_000_000;

/** A service that says what it got, and has one large file. */
let service: Server;
let origin: string;
let program: Program;
const requests: { path?: string; body: Buffer }[] = [];
let cutOff = 0;

beforeAll(async () => {
  const film = Buffer.alloc(LARGE, "film");
  service = createServer(async (request: IncomingMessage, response) => {
    response.on("close", () => {
      if (!response.writableEnded) cutOff += 1;
    });
    if (request.url === "/slow") return;
    requests.push({ path: request.url, body: await buffer(request) });
    response.statusCode = request.url === "/missing" ? 404 : 200;
    response.end(request.url === "/film" ? film : "nope");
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

test("100 MB go out and come in unchanged while the page stays responsive", async () => {
  const page = await program.page();
  const result = await page.evaluate(
    async ({ service, size }) => {
      const fetchThrough = window.lumavane?.agent.fetch;
      let longest = 0;
      let last = performance.now();
      const watch = setInterval(() => {
        longest = Math.max(longest, performance.now() - last);
        last = performance.now();
      }, 10);
      const body = new Uint8Array(size).fill(7);
      const start = performance.now();
      await fetchThrough?.({ id: "out", url: `${service}/upload`, method: "POST", body });
      const film = await fetchThrough?.({ id: "in", url: `${service}/film`, responseType: "bytes" });
      const time = performance.now() - start;
      clearInterval(watch);
      const bytes = film && "bytes" in film ? film.bytes : undefined;
      const hash = new Uint8Array(await crypto.subtle.digest("SHA-256", bytes as Uint8Array<ArrayBuffer>));
      return { time, longest, length: bytes?.length, hash: [...hash] };
    },
    { service: origin, size: LARGE },
  );
  const { body } = requests.find(({ path }) => path === "/upload") ?? {};
  expect(body?.equals(Buffer.alloc(LARGE, 7))).toBe(true);
  expect(result.length).toBe(LARGE);
  expect(result.hash).toEqual([...createHash("sha256").update(Buffer.alloc(LARGE, "film")).digest()]);
  expect(result.time).toBeLessThan(10_000);
  expect(result.longest).toBeLessThan(1000);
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
