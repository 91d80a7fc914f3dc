/*
 * Drives the proxy from the pages of a fake shell through a real door and registry to an HTTP
 * server on the loopback address. Every test calls setUp for pages and a registry of its own, but
 * the server and what it records are shared by the whole file. Paths that begin with /slow get no
 * answer, which keeps a request in flight until a test, a time limit or its page ends it.
 */
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { FetchProxyRequest } from "#lib/desktop/network.ts";
import { createDoor } from "./channels.ts";
import { createFetchRequestRegistry, registerFetchProxy } from "./fetch-proxy.ts";
import { createFakeShell } from "./shell/fake.ts";

const WINDOW = { width: 1, height: 1, minWidth: 1, minHeight: 1, backgroundColor: "#000" };

/** Calls of the stand-in server that wait for an answer, by path. */
const waiting = new Map<string, ServerResponse>();
/**
 * Callbacks for slow paths, called when the request reaches the server. One has to be set before
 * the request is sent, or the arrival goes unnoticed.
 */
const arrivals = new Map<string, () => void>();
/**
 * Overwritten by each request, so it is read right after the answer it belongs to.
 */
let seen: IncomingMessage["headers"] = {};
const server = createServer((request, response) => {
  seen = request.headers;
  const path = request.url ?? "/";
  if (path.startsWith("/slow")) {
    waiting.set(path, response);
    return arrivals.get(path)?.();
  }
  if (path === "/moved") return response.writeHead(302, { location: "/bytes" }).end();
  if (path === "/bytes") return response.end(Buffer.from([0, 255, 128]));
  // The body goes back as it comes in, so a large one returns in many parts.
  if (path === "/echo") return request.pipe(response);
  response.writeHead(404, { "x-kind": "missing" }).end("nope");
});
let origin = "";
beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  // Slow answers are never finished here, and close() alone would wait for connections still in
  // use.
  server.closeAllConnections();
  server.close();
});

const arrival = (path: string) => new Promise<void>((resolve) => arrivals.set(path, resolve));

/**
 * The door trusts page and other but not stranger. Every ask uses the id "a" unless told
 * otherwise, so requests collide on purpose.
 */
function setUp() {
  const shell = createFakeShell();
  const [page, other, stranger] = [1, 2, 3].map(() => shell.createWindow(WINDOW).page);
  if (!page || !other || !stranger) throw new Error("no pages");
  const requests = createFetchRequestRegistry({ fetch });
  const remove = registerFetchProxy(
    createDoor(shell.channels, (sender) => sender !== stranger),
    requests,
  );
  const ask = (request: Partial<FetchProxyRequest>, from = page) =>
    from.invoke("fetch:request", { id: "a", ...request });
  return { page, other, stranger, requests, remove, ask };
}

test("answers come back whole, whatever their status; the connection's own headers stay here", async () => {
  const { ask } = setUp();
  // HOST in capitals shows that the names are compared without regard to case.
  const headers = { Authorization: "Bearer k", HOST: "evil.test", "Proxy-Authorization": "x" };
  const missing = await ask({ url: `${origin}/none`, headers });
  expect(missing).toMatchObject({ id: "a", status: 404, body: "nope", headers: { "x-kind": "missing" } });
  expect(seen).toMatchObject({ authorization: "Bearer k", host: new URL(origin).host });
  expect(seen).not.toHaveProperty("proxy-authorization");
  // Byte 65 is "A". Three million of them don't fit one part, so this covers the joining in
  // readBytes as well.
  const body = new Uint8Array(3_000_000).fill(65);
  expect(await ask({ url: `${origin}/echo`, method: "POST", body })).toMatchObject({ body: "A".repeat(3_000_000) });
});

test("what may not be asked is refused with its reason, in place of failing", async () => {
  const { ask, stranger } = setUp();
  expect(await ask({ url: "http://me:pw@127.0.0.1/" })).toEqual({ id: "a", error: "invalid_fetch_url" });
  expect(await ask({ url: "file:///etc/passwd" })).toEqual({ id: "a", error: "invalid_fetch_url" });
  // The reply repeats the id it was given, even the empty one that caused the refusal.
  expect(await ask({ id: "", url: origin })).toEqual({ id: "", error: "invalid_fetch_request" });
  expect(await ask({ url: origin }, stranger)).toEqual({ id: "a", error: "untrusted_ipc_sender" });
  // The text for a failed connection is the platform's, so the test asks only that there is one.
  expect(await ask({ url: "http://127.0.0.1:1/" })).toMatchObject({ error: expect.stringMatching(/./) });
  // The line break makes Headers refuse the value. The proxy replaces that error with one that
  // names the header alone.
  const { error } = (await ask({ url: origin, headers: { Authorization: "Bearer sk-1\nsk-2" } })) as { error: string };
  expect(error).toContain("Authorization");
  expect(error, "a key in an error text").not.toContain("sk-");
  expect(await ask({ url: `${origin}/slow-limit`, timeoutMs: 20 })).toMatchObject({
    error: expect.stringContaining("20 ms"),
  });
});

test("bytes come by a plain request only, from wherever the service keeps them", async () => {
  const { ask } = setUp();
  const download = { responseType: "bytes", url: `${origin}/bytes` } as const;
  const bytes = new Uint8Array([0, 255, 128]);
  expect(await ask(download)).toMatchObject({ status: 200, body: "", bytes });
  expect(await ask({ ...download, url: `${origin}/moved` })).toMatchObject({ status: 200, bytes });
  // For bytes, every failure except an untrusted sender is reported with this one text.
  const failed = { id: "a", error: "remote_media_download_failed" };
  expect(await ask({ ...download, namedBy: origin })).toMatchObject({ status: 200, bytes });
  // The download lies on the loopback address, further inside than a public or a home network
  // address. "dav" is no address at all, and is refused as well.
  for (const namedBy of ["https://93.184.216.34/dav", "http://192.168.1.1/", "dav"])
    expect(await ask({ ...download, namedBy }), namedBy).toEqual(failed);
  // Each of these three breaks one condition of a plain download: no headers, GET, no body.
  expect(await ask({ ...download, headers: { a: "b" } })).toEqual(failed);
  expect(await ask({ ...download, method: "POST" })).toEqual(failed);
  expect(await ask({ ...download, body: "a" })).toEqual(failed);
});

test("a request that is ended before it arrives never goes out", async () => {
  const { ask, page, other, requests } = setUp();
  let sent = false;
  void arrival("/slow-early").then(() => {
    sent = true;
  });
  // Nothing with this id is in flight, so the registry remembers it. The next request with that id
  // uses the note up and fails before anything is fetched.
  await page.invoke("fetch:abort", "a");
  expect(await ask({ url: `${origin}/slow-early`, method: "POST" })).toHaveProperty("error");
  expect(sent).toBe(false);
  expect(await ask({ url: `${origin}/none` }), "the word counts once").toMatchObject({ status: 404 });

  await page.invoke("fetch:abort", "a");
  expect(await ask({ url: `${origin}/none` }, other), "and for its own page").toMatchObject({ status: 404 });
  // Drops the note left by the second abort, which the request from other hasn't touched.
  // Otherwise the last request would fail.
  requests.abortOwner(page.id);
  expect(await ask({ url: `${origin}/none` }), "until that is loaded anew").toMatchObject({ status: 404 });
});

test("a request belongs to its page: only that page can end it, and it ends with the page", async () => {
  const { ask, page, other, requests, remove } = setUp();
  const url = `${origin}/slow-1`;
  const arrived = arrival("/slow-1");
  const first = ask({ url });
  await arrived;
  const again = arrival("/slow-2");
  // The same id from another page is no duplicate, because ids are kept per page.
  const same = ask({ url: `${origin}/slow-2` }, other);
  await again;
  // Refused before a controller is made, so the first request stays in flight and can still be
  // aborted.
  expect(await ask({ url })).toEqual({ id: "a", error: "duplicate_fetch_request" });

  await other.invoke("fetch:abort", "a");
  expect(await same).toHaveProperty("error");
  const connection = waiting.get("/slow-1");
  // The listener is set before the abort, to show that the connection to the service is closed
  // too, not just the promise.
  const ended = new Promise((resolve) => connection?.on("close", resolve));
  requests.abortOwner(page.id);
  // Asked with the same id before the first request has cleaned up. abortOwner has already dropped
  // the old map, so this one starts in a new map, which the late cleanup must leave alone.
  const next = ask({ url: `${origin}/none` });
  expect(await first).toHaveProperty("error");
  await ended;
  expect(await next).toMatchObject({ status: 404 });

  remove();
  // With the handlers gone the call itself rejects; there is nobody left to turn the failure into
  // a reply.
  await expect(ask({ url })).rejects.toThrow();
});
