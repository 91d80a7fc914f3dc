/*
 * Runs whole transfers between played hosts and HTTP servers on this machine. `server` is a WebDAV
 * server whose folder the tests can look into, while `standIn` answers through `play`, which a
 * test replaces with the behaviour it needs. The servers, the first machine and the temporary home
 * are shared by the tests, which run one after another. `play` stays as the last test left it, so
 * each test that talks to `standIn` sets its own, and leftovers are found by comparing with a
 * listing taken earlier in the same test.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { ProjectAssetCommit } from "#lib/assets/records.ts";
import { startWebdavServer, WEBDAV_USER, type WebdavServer } from "../../tests/support/webdav-server.ts";
import { BrokenDownloadError } from "../../web/src/sync/webdav/client.ts";
import type { LocalSource } from "../../web/src/sync/webdav/lines.ts";
import { playMachine } from "./played-machine.ts";

/** For tests that wait for it. */
const SILENCE_MS = 2000;
/**
 * The pattern repeats after 251 bytes, which doesn't divide the 64 KiB of a piece: 65,536 leaves
 * 25, so the second piece starts with 25 and not with 0. Lost or swapped pieces therefore change
 * the content.
 */
const FILM = new Uint8Array(5_000_000).map((_, index) => index % 251);
const config = { ...WEBDAV_USER, url: "", directory: "/back up/", lastSyncedAt: "" };

let server: WebdavServer;
/** Answers a request in a way that Apache never would. */
let play: (request: IncomingMessage, response: ServerResponse) => unknown = () => {};
/**
 * Making a folder succeeds here at once, so `play` needn't deal with it.
 */
const standIn = createServer((request, response) => {
  if (request.method === "MKCOL") response.writeHead(201).end();
  else play(request, response);
});
let standInUrl = "";
let home = "";
let machine: Awaited<ReturnType<typeof startMachine>>;

/**
 * Each name gets its own folder under `home`, so two names make two separate hosts. The `client`
 * here replaces the played one and leads to `server` unless a test gives another url.
 */
async function startMachine(name: string, silenceMs?: number) {
  const played = await playMachine(join(home, name), silenceMs);
  const client = (changes: Partial<typeof config> = {}) => played.client({ ...config, url: server.url, ...changes });
  return { ...played, client };
}

beforeAll(async () => {
  home = await mkdtemp(join(tmpdir(), "sync-"));
  // Port 0 lets the system choose a free port, so the address is known only after listening has
  // begun.
  await new Promise<void>((resolve) => standIn.listen(0, "127.0.0.1", resolve));
  standInUrl = `http://127.0.0.1:${(standIn.address() as AddressInfo).port}`;
  [server, machine] = await Promise.all([startWebdavServer(), startMachine("a")]);
});
afterAll(async () => {
  // Some tests leave answers open on purpose, and these connections would keep the server from
  // closing.
  standIn.closeAllConnections();
  standIn.close();
  await Promise.all([server.stop(), machine.stop()]);
  await rm(home, { recursive: true });
});

const pageSource = (content: string | Uint8Array<ArrayBuffer>): LocalSource => ({
  kind: "page",
  blob: new Blob([content]),
});

/**
 * The default is read at each call, so it finds the machine that `beforeAll` has started.
 */
function saveFilm({ projectFiles, workspacePath } = machine): Promise<ProjectAssetCommit> {
  const source = { type: "generated" } as const;
  return projectFiles.writeBytes({
    projectId: "p",
    workspacePath,
    name: "a film#1.mp4",
    mimeType: "video/mp4",
    bytes: FILM,
    source,
  });
}

test("a film goes from one machine's project into another's, and a saved asset keeps its id", async () => {
  const { record, ref } = await saveFilm();
  // Left unescaped, the `#` would begin a fragment and cut the path short.
  const client = machine.client({ directory: "/new/back up #1/" });
  const path = `canvas/files/projects/p/${record.relativePath}`;
  const film = { kind: "project", file: { workspacePath: machine.workspacePath, ref } } as const;
  const { bytes, sha256 } = record;
  // Both uploads need the same folders at the same time, so one may find that the other has just
  // made them.
  const sent = await Promise.all([client.put(path, film, record.mimeType), client.put(`${path}2`, film, "")]);
  expect(sent).toEqual([
    { bytes, sha256 },
    { bytes, sha256 },
  ]);
  expect(Buffer.compare(await readFile(join(server.files, "new/back up #1", path)), FILM)).toBe(0);

  const other = await startMachine("b");
  const { updatedAt: _, backend: __, ...asset } = record;
  const target = { kind: "project", asset: { ...asset, workspacePath: other.workspacePath } } as const;
  // The same directory without its outer slashes has to lead to the same place.
  const there = other.client({ directory: "new/back up #1" });
  // The second round finds the asset already there and must end with the same ref.
  for (const _time of [1, 2]) {
    expect(await there.get(path, target, record)).toMatchObject({ state: "done", commit: { ref, record: { sha256 } } });
  }
  const read = await other.projectFiles.read({ workspacePath: other.workspacePath, ref });
  expect(Buffer.compare(read.bytes as Uint8Array, FILM)).toBe(0);

  const saved = { name: "film.mp4", mimeType: "video/mp4", title: "Sea", assetId: "saved-1", tags: ["blue"] };
  const arrived = await there.get(path, { kind: "library", asset: saved }, record);
  expect(arrived).toMatchObject({ commit: { record: { assetId: "saved-1", title: "Sea", tags: ["blue"], bytes } } });
  const files = [...(await other.filesIn(other.workspacePath)), ...(await other.filesIn(other.library))];
  expect(files.filter((name) => name.endsWith(".tmp"))).toEqual([]);
  // One is in the project, although it was fetched twice, and one in the library.
  expect(files.filter((name) => name.endsWith(".mp4"))).toHaveLength(2);
  await other.stop();
});

test("of two machines that write at once, the second hears of the first, also within the same second", async () => {
  const [one, two] = [machine.client(), machine.client()];
  const path = "canvas/manifest.json";
  const write = (client: typeof one, text: string, state: Parameters<typeof one.replace>[3]) =>
    client.replace(path, new Blob([text]), "application/json", state);
  const nothing = await one.read(path);
  expect(nothing).toEqual({ content: null, state: { found: false, etag: "" } });
  expect(await write(one, "first", nothing.state)).toBe(true);
  // Both clients hold the state "not found", which the first write has made out of date. The
  // refusal is an answer, false, and not an error.
  expect(await write(two, "second", nothing.state)).toBe(false);

  const [mine, theirs] = await Promise.all([one.read(path), two.read(path)]);
  expect(await mine.content?.text()).toBe("first");
  // Both now hold the state of `first`, and only the quicker one gets through. Nothing waits
  // between the writes, so a time in whole seconds couldn't tell them apart.
  expect(await write(one, "one more", mine.state)).toBe(true);
  expect(await write(two, "two more", theirs.state)).toBe(false);
  // After reading again, the refused client may write.
  expect(await write(two, "two more", (await two.read(path)).state)).toBe(true);
  expect(await (await one.read(path)).content?.text()).toBe("two more");

  // The folder disappears without `one` noticing. It has used the folder before and doesn't make
  // it again, so its write fails, while a new client simply finds no manifest.
  await rm(join(server.files, "back up"), { recursive: true });
  await expect(write(one, "lost", nothing.state), "known folders last for one sync").rejects.toThrow();
  expect((await machine.client().read(path)).content).toBeNull();
});

test.each([true, false])(
  "a server that ignores conditions loses no manifest either (with tags: %s)",
  async (hasTags) => {
    let [stored, writes] = ["", 0];
    // Takes every PUT, whatever conditions come with it, so a refusal below has to come from the
    // client itself. The tag is the number of writes so far and changes with each of them.
    play = async (request, response) => {
      if (request.method === "PUT") {
        stored = (await request.setEncoding("utf8").toArray()).join("");
        writes += 1;
      }
      // Until something is stored the answer is 404, which the client reads as "not found".
      const status = request.method === "PUT" || stored ? 200 : 404;
      response.writeHead(status, hasTags ? { etag: `"${writes}"` } : {}).end(request.method === "GET" ? stored : "");
    };
    const client = machine.client({ url: standInUrl });
    // The texts written below are all three bytes long, so without tags their length doesn't give
    // a change away.
    const write = (text: string, { state }: Awaited<ReturnType<typeof client.read>>) =>
      client.replace("manifest.json", new Blob([text]), "application/json", state);
    const nothing = await client.read("manifest.json");
    expect(await write("one", nothing)).toBe(true);
    expect(await write("two", nothing)).toBe(false);
    const first = await client.read("manifest.json");
    expect(await write("two", first)).toBe(true);
    expect(await write("six", first)).toBe(false);
    // Had the refused write reached the server, `six` would be stored here.
    expect(stored).toBe("two");
  },
);

test("what goes wrong is said in words", async () => {
  await machine.client({ directory: "" }).test();
  await machine.client({ directory: "deep/er" }).test();
  // The test of a nested directory makes both levels and puts nothing else into the first.
  expect(await readdir(join(server.files, "deep"))).toEqual(["er"]);
  await writeFile(join(server.files, "taken"), "a file");
  // Each case spoils part of a working config. The text is the message key without its prefix,
  // followed by its parameters after `|`, and the error only has to contain it.
  const cases: [Partial<typeof config>, string][] = [
    [{ url: " " }, "urlRequired"],
    [{ password: "wrong" }, "authenticationFailed"],
    [{ username: "", password: "" }, "authenticationFailed"],
    [{ url: "http://127.0.0.1:1" }, "connectionFailed"],
    [{ url: "dav.test" }, "connectionFailed"],
    [{ url: `${server.url}none` }, "responseFailed|directoryFailed|409| Conflict The server"],
  ];
  for (const [changes, text] of cases) await expect(machine.client(changes).test(), text).rejects.toThrow(text);
  const client = machine.client();
  expect(await client.get("none", { kind: "page" })).toEqual({ state: "missing" });
  await expect(client.put("empty", pageSource(""), "")).rejects.toThrow("emptyUpload");
  // The ref is well formed but names an asset that the project doesn't have. A file missing on
  // this side gives null, where a file missing on the server gives the state `missing`.
  const gone = { ...(await saveFilm()).ref, assetId: "gone" };
  const file = { workspacePath: machine.workspacePath, ref: gone };
  expect(await client.put("gone", { kind: "project", file }, "")).toBeNull();
});

test("a slow line has all the time it needs, a silent one has not", async () => {
  const impatient = await startMachine("impatient", SILENCE_MS);
  const client = impatient.client({ url: standInUrl, directory: "" });
  const large = new Uint8Array(30_000_000);
  // A pause is a sixth of the limit, about 333 ms. Ten of them take 3.3 s, more than the 2 s
  // allowed, so a slow transfer passes only if every movement starts the wait anew.
  const pause = () => new Promise((resolve) => setTimeout(resolve, SILENCE_MS / 6));
  play = async (request, response) => {
    if (request.url === "/slow" || request.url === "/stuck") {
      response.writeHead(200, { "content-length": 10 });
      // `/slow` sends the ten bytes it has promised, one at a time. `/stuck` stops after three and
      // never ends its answer.
      for (let at = 0; at < (request.url === "/slow" ? 10 : 3); at += 1) {
        response.write("x");
        await pause();
      }
      if (request.url === "/slow") response.end();
    }
    // Any other path gets no answer, and its body is left unread, which is the silence that the
    // last two cases below wait out.
    if (request.url !== "/large") return;
    let bytes = 0;
    for await (const piece of request) {
      const before = bytes;
      bytes += piece.length;
      // Pauses whenever another tenth has come, here after every 3,000,000 bytes, so the upload
      // too lasts longer than the limit.
      if (Math.floor((bytes * 10) / large.length) > Math.floor((before * 10) / large.length)) await pause();
    }
    response.writeHead(201).end();
  };
  // By itself: handing over so much holds up the others.
  expect(await client.put("large", pageSource(large), "")).toHaveProperty("bytes", large.length);
  // These run side by side, so the movement of one must not keep a silent one alive.
  await Promise.all([
    expect(client.get("slow", { kind: "page" }, { bytes: 10 })).resolves.toHaveProperty("state", "done"),
    expect(client.get("stuck", { kind: "page" })).rejects.toThrow("downloadTimeout"),
    expect(client.put("silent", pageSource(FILM), "")).rejects.toThrow("requestTimeout"),
    expect(client.test()).rejects.toThrow("requestTimeout"),
  ]);
  await impatient.stop();
});

test("half files count for nothing, on either side", async () => {
  const client = machine.client({ url: standInUrl });
  const { record } = await saveFilm();
  const { updatedAt: _, backend: __, ...rest } = record;
  // A new id and path, so that a file wrongly kept would stand out against `before`.
  const asset = { ...rest, workspacePath: machine.workspacePath, assetId: "half", relativePath: "assets/half.mp4" };
  const before = await machine.filesIn(machine.workspacePath);
  const get = () => client.get("a", { kind: "project", asset }, record);

  // The length is right and the bytes differ from 4,000,000 on, so only the hash can tell.
  const wrong = FILM.slice().fill(1, 4_000_000);
  // Too short, wrong inside and twice too long. Each is a complete answer for HTTP, so the fault
  // lies in the file, and the result is a state and not an error.
  for (const served of [FILM.subarray(0, 1_000_000), wrong, Buffer.concat([FILM, FILM])]) {
    play = (_request, response) => response.end(served);
    expect(await get()).toEqual({ state: "damaged" });
  }
  play = (_request, response) => {
    // Here 5,000,000 bytes are promised and the connection ends after 1,000,000. It is the line
    // that broke, so this one throws.
    response.writeHead(200, { "content-length": FILM.length });
    response.write(FILM.subarray(0, 1_000_000), () => response.destroy());
  };
  await expect(get()).rejects.toThrow(BrokenDownloadError);
  expect(await machine.filesIn(machine.workspacePath)).toEqual(before);

  play = (_request, response) => response.writeHead(413).end();
  expect(await client.put("a", pageSource(FILM), "")).toBe("too-large");
  // Success is reported after the first piece of 15,000,000 bytes. It must not count, because the
  // server can't have the whole file yet.
  play = (request, response) => request.once("data", () => response.writeHead(201).end());
  await expect(client.put("a", pageSource(Buffer.concat([FILM, FILM, FILM])), "")).rejects.toThrow("connectionFailed");
  play = (request) => request.once("data", () => request.destroy());
  await expect(client.put("a", pageSource(FILM), "")).rejects.toThrow("connectionFailed");
});

test("a file follows the server to another address whole; the password stays with its host", async () => {
  const seen: [string | undefined, string | undefined, number][] = [];
  let next = "";
  play = async (request, response) => {
    // A 307 keeps the method and the body, so the file has to be read again from its start for the
    // new address.
    if (request.url?.startsWith("/old")) return response.writeHead(307, { location: next }).end();
    let bytes = 0;
    for await (const piece of request) bytes += piece.length;
    seen.push([request.method, request.headers.authorization && "password", bytes]);
    response.writeHead(201).end();
  };
  const client = machine.client({ url: standInUrl, directory: "old" });
  next = "/new";
  expect(await client.put("a", pageSource(FILM), "")).toMatchObject({ bytes: FILM.length });
  // The same server under another host name, which must get the file but not the password.
  next = `${standInUrl.replace("127.0.0.1", "localhost")}/new`;
  expect(await client.put("a", pageSource(FILM), "")).toMatchObject({ bytes: FILM.length });
  expect(seen).toEqual([
    ["PUT", "password", FILM.length],
    ["PUT", undefined, FILM.length],
  ]);
});

test("a kept connection that the server closes just then costs nothing", async () => {
  const client = machine.client({ url: standInUrl, directory: "" });
  // Remembers the connections that have already carried an upload, so a second one on any of them
  // shows that it was kept.
  const known = new WeakSet<object>();
  let closed = 0;
  play = (request, response) => {
    if (known.has(request.socket)) {
      closed += 1;
      // The reset reaches the sender as ECONNRESET on a reused socket, the case in which
      // `sendStreaming` tries once more.
      return request.socket.resetAndDestroy();
    }
    known.add(request.socket);
    // The body is read to its end, so that the connection can be kept for the next upload.
    request.resume().on("end", () => response.writeHead(201).end());
  };
  for (const path of ["a", "b", "c"]) {
    expect(await client.put(path, pageSource(FILM), "")).toHaveProperty("bytes", FILM.length);
  }
  // Without a single reuse the loop would pass and prove nothing.
  expect(closed).toBeGreaterThan(0);
});

test("a transfer ends with the page that asked for it, and leaves nothing behind", async () => {
  const { record } = await saveFilm();
  const { updatedAt: _, backend: __, ...rest } = record;
  const asset = { ...rest, workspacePath: machine.workspacePath, assetId: "cut", relativePath: "assets/cut.mp4" };
  const before = await machine.filesIn(machine.workspacePath);
  // Sends 100,000 bytes and then neither more nor an end, so the download hangs with half a file
  // on disk.
  play = (_request, response) => response.write(FILM.subarray(0, 100_000));
  const closed = new Promise((resolve) => standIn.once("request", (_, response) => response.on("close", resolve)));
  const client = machine.client({ url: standInUrl, directory: "" });
  // The expectation is attached before the reload, so the rejection finds a handler when it comes.
  const over = expect(client.get("a", { kind: "project", asset }, record)).rejects.toThrow("connectionFailed");
  // Waits until the half file is really there. After an earlier reload there might be nothing to
  // clear away.
  await vi.waitFor(async () =>
    expect((await machine.filesIn(machine.workspacePath)).length).toBeGreaterThan(before.length),
  );
  machine.page.reload();
  // The server, too, must see its connection closed, and not only the page its error.
  await Promise.all([over, closed]);
  expect(await machine.filesIn(machine.workspacePath)).toEqual(before);
});
