/*
 * Starts one real server for all tests and talks to it over HTTP and WebSocket. The folder made
 * before them holds the page and, beside it, files that must not be served. Page files are asked
 * for through locate; connections and parcels go through an address from admit, which holds until
 * its revoke is called.
 */
import { createHash } from "node:crypto";
import { once } from "node:events";
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { WebSocket } from "ws";
import { type PageServer, startPageServer } from "./page-server.ts";
import type { Parcels } from "./parcels.ts";

const ORIGIN = "http://app.lumavane.localhost";
let folder: string;
let server: PageServer;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "lumavane-page-"));
  await mkdir(join(folder, "page", "assets"), { recursive: true });
  // Its name begins like that of the page's folder, so a comparison of paths without the separator
  // at the end would let it through.
  await mkdir(join(folder, "page-of-others"));
  await writeFile(join(folder, "page", "index.html"), "<script>early()</script><script src=/x.js></script>");
  await writeFile(join(folder, "page", "assets", "a b.js"), "1");
  await writeFile(join(folder, "secret.txt"), "secret");
  await writeFile(join(folder, "page-of-others", "secret.txt"), "secret");
  server = await startPageServer({ folder: join(folder, "page"), origin: ORIGIN });
});
afterAll(() => rm(folder, { recursive: true }));

test("serves the page's files with its policy, and nothing outside of their folder", async () => {
  const page = await fetch(server.locate("/?query"));
  expect(await page.text()).toContain("early()");
  const policy = page.headers.get("content-security-policy") ?? "";
  // The inline script runs under the policy by its hash, which is taken from the exact text
  // between the tags.
  expect(policy).toContain(`'sha256-${createHash("sha256").update("early()").digest("base64")}'`);
  expect(policy).not.toContain("unsafe-eval");
  expect((await fetch(server.locate("/assets/a%20b.js"))).headers.get("content-type")).toContain("text/javascript");

  // These fail at different steps. The first is resolved by fetch itself and arrives without the
  // secret; the second decodes to a path beside the folder; "/%" can't be decoded and gives an
  // empty path; "/assets" exists but is no file.
  for (const path of [
    "/%2e%2e/secret.txt",
    "/..%2fpage-of-others/secret.txt",
    "/%00",
    "/%",
    "/assets",
    "/missing.js",
  ]) {
    expect([path, (await fetch(server.locate(path))).status]).toEqual([path, 404]);
  }
});

test("lets in nobody who doesn't know the secret, comes from elsewhere or comes too late", async () => {
  const base = new URL(server.locate("/")).origin;
  expect((await fetch(`${base}/index.html`)).status).toBe(404);

  let connections = 0;
  const { address, revoke } = server.admit(ORIGIN, () => {
    connections += 1;
  });
  const attempt = async (url: string, origin: string) => {
    const socket = new WebSocket(url, { origin });
    // The promise of once rejects when the socket emits "error" first, which is how a refused
    // upgrade shows up here.
    const result = await once(socket, "open").then(
      () => "open",
      () => "refused",
    );
    socket.terminate();
    return result;
  };
  expect(await attempt(address, ORIGIN)).toBe("open");
  expect(await attempt(address, "https://example.com")).toBe("refused");
  expect(await attempt(`${address}x`, ORIGIN)).toBe("refused");
  revoke();
  expect(await attempt(address, ORIGIN)).toBe("refused");
  // The callback ran for the accepted attempt alone: the other three were turned away before the
  // handshake.
  expect(connections).toBe(1);
});

test("parcels pass between one page and its window only, bytes once", async () => {
  const connected = Promise.withResolvers<Parcels>();
  const { address, revoke } = server.admit(ORIGIN, (_socket, parcels) => connected.resolve(parcels));
  const socket = new WebSocket(address, { origin: ORIGIN });
  const parcels = await connected.promise;
  // A parcel's address is the connection's own path with the name after it, so the same secret and
  // the same origin check guard both.
  const ask = (name: string, origin = ORIGIN, body?: string) =>
    fetch(`${address.replace("ws:", "http:")}/${name}`, { headers: { origin }, method: body ? "POST" : "GET", body });

  expect((await ask("film", ORIGIN, "a film")).status).toBe(204);
  expect(Buffer.from((await parcels.receive("film")) as ArrayBuffer).toString()).toBe("a film");
  const name = parcels.leave(Buffer.from("another"));
  // The origin is checked before the parcel is looked up, so this refusal doesn't use it up and
  // the next request still gets the bytes.
  expect((await ask(name, "https://example.com")).status).toBe(404);
  expect(await (await ask(name)).text()).toBe("another");
  expect((await ask(name)).status).toBe(404);

  // Unlike bytes, a Blob can be fetched again under the same name.
  const film = parcels.leave(new Blob(["a long film"]));
  // A browser that has no room for it as a file asks for its bytes.
  for (const whole of [await ask(film), await ask(film)]) {
    expect([whole.headers.get("content-length"), await whole.text()]).toEqual(["11", "a long film"]);
  }
  const cut = new Blob(["a long film"]);
  // The size still says 11, but the stream breaks after the 4 bytes of "a lo". The reader has to
  // see a failure, not a short film.
  cut.stream = () => {
    const [start, end] = [new TextEncoder().encode("a lo"), new Error("The disk is gone")];
    return new ReadableStream({ start: (film) => film.enqueue(start), pull: (film) => film.error(end) });
  };
  await expect(ask(parcels.leave(cut)).then((half) => half.blob())).rejects.toThrow();

  // Not awaited yet: the file is handed over as a Blob to be read while the request is under way,
  // and its answer is looked at after the reading.
  const sent = ask("file-1", ORIGIN, "a long film");
  const arriving = (await parcels.receive("file-1")) as Blob;
  expect([arriving.size, await arriving.text(), (await sent).status]).toEqual([11, "a long film", 204]);
  const unread = ask("file-2", ORIGIN, "a film that is refused");
  await parcels.receive("file-2");
  // Closing a file that nobody has read breaks off the page's upload, so its fetch rejects.
  parcels.close("file-2");
  await expect(unread).rejects.toThrow();
  // Asked for before anything was sent, this one waits until the name is reported lost; then
  // receiving or reading it must fail instead of hanging.
  const lost = parcels.receive("file-3");
  parcels.lose("file-3");
  await expect(lost.then((file) => (file as Blob).arrayBuffer())).rejects.toThrow();
  revoke();
  expect((await ask("late", ORIGIN, "text")).status).toBe(404);
  // Revoking takes away the address but leaves an open socket alone, so the test ends it itself.
  socket.terminate();
});
