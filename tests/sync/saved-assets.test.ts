/*
 * Tests the sync of the asset library between machines, down to the files and the manifest on a
 * real WebDAV server. start gives a machine that saves, lists and removes through its page's
 * channels and syncs the library domain alone. Machines get fresh folders in each test, and the
 * server's directory is deleted afterwards, so tests share nothing but the server and the parent
 * folder. Where a test needs a damaged or foreign state, it changes the files on disk itself.
 */
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { AssetReply, LibraryAssetCommit, LibraryAssetList, LibraryAssetRecord } from "#lib/assets/records.ts";
import { playMachine } from "../../host/sync/played-machine.ts";
import type { SyncDomain } from "../../web/src/sync/contract.ts";
import { libraryAssets } from "../../web/src/sync/domains/library-assets.ts";
import type { LibraryBridge } from "../../web/src/sync/domains/library-place.ts";
import { openSyncMedia } from "../../web/src/sync/media/open-media.ts";
import { syncDomains } from "../../web/src/sync/run/course.ts";
import { startWebdavServer, WEBDAV_USER, type WebdavServer } from "../support/webdav-server.ts";

let server: WebdavServer;
let home = "";
beforeAll(async () => {
  [server, home] = await Promise.all([startWebdavServer(), mkdtemp(join(tmpdir(), "saved-assets-"))]);
});
afterAll(async () => {
  await server.stop();
  await rm(home, { recursive: true });
});

/**
 * The machines of the running test. Cleaning up empties the list as it stops them, so none is
 * stopped twice.
 */
const started: { stop(): Promise<void> }[] = [];
beforeEach(() => vi.stubGlobal("window", {}));
afterEach(async () => {
  await Promise.all(started.splice(0).map((machine) => machine.stop()));
  // Only after the machines have stopped, so that none writes there again; a test that never
  // synced has no such directory, which force allows.
  await rm(join(server.files, "lumavane"), { recursive: true, force: true });
  vi.unstubAllGlobals();
});

async function start(name: string) {
  const machine = await playMachine(await mkdtemp(join(home, name)));
  started.push(machine);
  // Without input the argument is left out altogether, so list is invoked with the channel name
  // alone.
  const call = (method: string) => async (input?: unknown) =>
    (await machine.page.invoke(`library-assets:${method}`, ...(input ? [input] : []))) as never;
  const library: LibraryBridge = { list: call("list"), read: call("read"), stat: call("stat"), write: call("write") };
  const config = { ...WEBDAV_USER, url: server.url, directory: "lumavane", lastSyncedAt: "" };
  return {
    save: async (name: string, mimeType: string, content: string, more: object = {}): Promise<LibraryAssetRecord> => {
      const bytes = new TextEncoder().encode(content);
      // What the test adds comes last and wins: a given title replaces the name, and a given
      // assetId makes this a new version of that asset.
      const reply = await library.write({ name, mimeType, title: name, bytes, ...more });
      return (reply as Extract<AssetReply<LibraryAssetCommit>, { ok: true }>).value.record;
    },
    list: async () => {
      const reply = (await library.list()) as Extract<AssetReply<LibraryAssetList>, { ok: true }>;
      // Sorted by id, so that the lists of two machines can be compared entry by entry.
      return reply.value.assets.toSorted((a, b) => (a.assetId < b.assetId ? -1 : 1));
    },
    remove: call("remove"),
    pathOf: ({ relativePath }: LibraryAssetRecord) => join(machine.library, relativePath),
    sync: () => {
      const client = machine.client(config);
      const openMedia = ({ places = [] }: SyncDomain) => openSyncMedia({ client, domain: "assets", places });
      return syncDomains({ client, domains: [libraryAssets(library, "")], openMedia, report: () => {} });
    },
  };
}
type Machine = Awaited<ReturnType<typeof start>>;

const manifestPath = () => join(server.files, "lumavane/assets/manifest.json");
const readManifest = async () => JSON.parse(await readFile(manifestPath(), "utf8"));

async function expectSame(a: Machine, b: Machine): Promise<void> {
  // Revision and MIME type are left out, so two machines count as equal even where these differ;
  // all other fields must match.
  const known = (records: LibraryAssetRecord[]) => records.map(({ revision: _, mimeType: __, ...record }) => record);
  expect(known(await b.list())).toEqual(known(await a.list()));
}

test("saved assets of all kinds arrive as the files that they were, and then nothing moves any more", async () => {
  const [a, b] = [await start("a"), await start("b")];
  const described = {
    tags: ["blue"],
    source: "Canvas",
    note: "for the opening",
    createdAt: "2020-01-01T00:00:00.000Z",
  };
  await a.save("sky.png", "image/png", "a picture", described);
  await a.save("Idea.md", "text/markdown", "# 想法");
  await a.save("song.mp3", "audio/mpeg", "a sound");
  await b.save("film.mp4", "video/mp4", "a film");
  // A sends three assets, B takes them and adds its film, and A needs a second turn to get that:
  // four on each side.
  for (const machine of [a, b, a]) await machine.sync();
  expect(await a.list()).toHaveLength(4);
  await expectSame(a, b);
  // The media contents begin with "a "; only the Markdown text is something else.
  for (const record of await b.list()) expect(await readFile(b.pathOf(record), "utf8")).toMatch(/^a |^# 想法$/);

  // Only the data is compared; other parts of the manifest may change without failing the test.
  const before = (await readManifest()).data;
  for (const machine of [b, a]) expect(await machine.sync()).toMatchObject({ assets: 3, uploadedFiles: 0 });
  expect((await readManifest()).data).toEqual(before);
});

test("the later version of a file takes the place of the other; what one side deleted comes back", async () => {
  const [a, b] = [await start("a"), await start("b")];
  const picture = await a.save("sky.png", "image/png", "first");
  const text = await a.save("Idea.md", "text/markdown", "first");
  for (const machine of [a, b]) await machine.sync();
  // A second ahead, so that the new version is later even when both saves fall into the same
  // millisecond.
  const later = { updatedAt: new Date(Date.now() + 1000).toISOString() };
  await b.save("sky.png", "image/png", "second", { ...later, assetId: picture.assetId, title: "Sky" });
  await b.save("Idea.md", "text/markdown", "second", { ...later, assetId: text.assetId });
  // The server has the last word of both by now.
  for (const machine of [b, a, b]) await machine.sync();
  await expectSame(a, b);
  expect(await Promise.all([picture, text].map((record) => readFile(a.pathOf(record), "utf8")))).toEqual([
    "second",
    "second",
  ]);

  await a.remove(picture.assetId);
  // The picture is removed through the library, but the text only loses its file while its record
  // stays. A single sync on A must bring back both.
  await rm(a.pathOf(text));
  await a.sync();
  await expectSame(a, b);
  expect(await readFile(a.pathOf(text), "utf8")).toBe("second");
});

test("what can't arrive here stays on the list for others", async () => {
  const [a, b] = [await start("a"), await start("b")];
  await a.save("sky.png", "image/png", "a picture");
  await a.sync();
  const manifest = await readManifest();
  // An entry of a kind that isn't known here, followed by one that is no object at all; neither
  // may stop the sync or be dropped.
  const ofLater = { id: "x", kind: "hologram", data: { storageKey: "image:x" } };
  manifest.data.assets.push(ofLater, null);
  await writeFile(manifestPath(), JSON.stringify(manifest));
  // The picture stays listed but its file is gone, so B can't receive it and its library stays
  // empty.
  await rm(join(server.files, "lumavane", manifest.files[0].path));
  await b.sync();
  expect(await b.list()).toEqual([]);
  // The picture and both strange entries must still be there after B's turn, in whatever order.
  expect((await readManifest()).data.assets).toEqual(expect.arrayContaining(manifest.data.assets));
  // A still has the picture and puts it back on the server, where B then finds it.
  for (const machine of [a, b]) await machine.sync();
  await expectSame(a, b);
});
