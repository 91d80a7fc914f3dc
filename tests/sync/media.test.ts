/*
 * Tests how a project's media files travel between two machines through a real WebDAV server. The
 * helper sync plays one machine's turn: it sets the globals for that machine, brings what it
 * lacks, then sends what the server lacks. No manifest is written here: each turn returns its list
 * of file entries, and the test hands that list to the next turn itself. The server and both
 * machines serve all the tests, so each test saves its files under names of its own.
 */
import { mkdtemp, readFile, rm, truncate, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type PlayedMachine, playMachine } from "../../host/sync/played-machine.ts";
import { createProjectRecord } from "../../web/src/project/store/project-records.ts";
import { useProjectStore } from "../../web/src/project/store/project-store.ts";
import { openSyncMedia } from "../../web/src/sync/media/open-media.ts";
import { collectMedia } from "../../web/src/sync/travel.ts";
import { BrokenDownloadError, type WebdavClient } from "../../web/src/sync/webdav/client.ts";
import type { WebdavFileEntry } from "../../web/src/sync/webdav/manifest.ts";
import type { ProjectFileAssetRef } from "../../web/src/types/media.ts";
import { startWebdavServer, WEBDAV_USER, type WebdavServer } from "../support/webdav-server.ts";

/**
 * The pattern repeats every 251 bytes, which doesn't fit block sizes that are powers of two: byte
 * 256 is 5 where byte 0 is 0, so swapped blocks would show.
 */
const FILM = new Uint8Array(1_000_000).map((_, index) => index % 251);

let home = "";
let server: WebdavServer;
/**
 * Both are undefined until beforeAll has run, hence the checks wherever they are used.
 */
let [a, b]: PlayedMachine[] = [];
beforeAll(async () => {
  home = await mkdtemp(join(tmpdir(), "media-"));
  [server, a, b] = await Promise.all([startWebdavServer(), playMachine(join(home, "a")), playMachine(join(home, "b"))]);
});
afterAll(async () => {
  vi.unstubAllGlobals();
  useProjectStore.setState({ projects: [] });
  await Promise.all([server.stop(), a?.stop(), b?.stop()]);
  await rm(home, { recursive: true });
});

/** What one machine does with its files in a sync: first it takes what the others have, then it sends. */
async function sync(
  machine: PlayedMachine | undefined,
  refs: readonly ProjectFileAssetRef[],
  files: WebdavFileEntry[],
  faultsOf = (_: WebdavClient): Partial<WebdavClient> => ({}),
) {
  if (!machine) throw new Error("no machine");
  // The stub decides whose files the sync code sees. It is global, as is the project store, so
  // turns must be awaited one after the other and never run side by side.
  vi.stubGlobal("window", { lumavane: machine.bridge });
  // The same project id on both machines, matching the one that save uses, but each with its own
  // workspace folder.
  const project = { ...createProjectRecord("Film", ""), id: "p", workspacePath: machine.workspacePath };
  useProjectStore.setState({ projects: [project] });
  const client = machine.client({ ...WEBDAV_USER, url: server.url, directory: "d", lastSyncedAt: "" });
  // A fault replaces single methods of the real client; the others still reach the server.
  const media = openSyncMedia({ client: { ...client, ...faultsOf(client) }, domain: "canvas" });
  const stages: string[] = [];
  const say = (stage: string, current?: number, total?: number) => stages.push(`${stage} ${current}/${total}`);
  const named = collectMedia(refs);
  await media.bring(named, files, say);
  // Asked after bring, so that the hashes returned below also cover files that have just arrived.
  const { here } = await media.know(named, files);
  const sent = await media.send(named, files, say);
  media.end();
  return { ...sent, stages, hashes: refs.map(here.sha256Of) };
}

const save = async (name: string, bytes = FILM) => {
  const place = { projectId: "p", workspacePath: a?.workspacePath ?? "", source: { type: "generated" } } as const;
  const saved = await a?.projectFiles.writeBytes({ ...place, name, mimeType: "video/mp4", bytes });
  if (!saved) throw new Error("no machine");
  return saved;
};
const onDisk = (machine: PlayedMachine | undefined, { relativePath }: { relativePath: string }) =>
  join(machine?.workspacePath ?? "", relativePath);

test("a project's files reach the other machine, also after the server has lost them", async () => {
  const [{ ref, record }, other] = [await save("one.mp4"), await save("two.mp4")];
  const refs = [ref, other.ref];
  const first = await sync(a, refs, []);
  expect(first).toMatchObject({ uploadedFiles: 2, uploadedBytes: 2 * FILM.length });
  // 1,000,000 / 1024 gives 976.6: the size is that of one file, while 2/2 counts both.
  expect(first.stages).toContain("上传媒体 976.6KB 2/2");

  // With an empty list A knows nothing of its first turn, yet it must find its files on the
  // server, send none again and list the same entries.
  expect(await sync(a, refs, []), "cut off before its manifest").toMatchObject({
    uploadedFiles: 0,
    files: first.files,
  });

  const path = join(server.files, "d", first.files[0]?.path ?? "");
  // Two ways to lose a file: this one is there but too short, the next is gone altogether. B has
  // neither, so it can only mark both as lost and name what it lacks.
  await truncate(path, 1000);
  await rm(join(server.files, "d", first.files[1]?.path ?? ""));
  const second = await sync(b, refs, first.files);
  expect(second, "nothing is forgotten of what is lost").toMatchObject({
    uploadedFiles: 0,
    files: first.files.map((entry) => ({ ...entry, isLost: true })),
    lacking: ["one.mp4", "two.mp4"],
    hashes: [record.sha256, other.record.sha256],
  });
  // A still has both files, and the marks from B make it send them again.
  const third = await sync(a, refs, second.files);
  expect(third).toMatchObject({ uploadedFiles: 2, files: first.files, lacking: [] });

  const fourth = await sync(b, refs, third.files);
  expect(fourth).toMatchObject({ uploadedFiles: 0, files: first.files });
  expect(fourth.stages).toContain("下载媒体 2/2");
  expect(Buffer.compare(await readFile(onDisk(b, ref)), FILM)).toBe(0);
  const last = await sync(b, refs, fourth.files);
  // Reports from halfway are left out. What remains shows that with nothing to move each direction
  // still checks both files and then says that it is done.
  expect(last.stages.filter((stage) => !stage.endsWith(" 1/2"))).toEqual([
    "检查缺失媒体 2/2",
    "媒体已齐全 1/1",
    "检查本地媒体 2/2",
    "媒体无需上传 1/1",
  ]);
});

test("a file that is too large for the server, or breaks off, keeps nothing else from travelling", async () => {
  // One byte shorter, so that its content and hash differ from those of the small file.
  const [large, small] = [await save("large.mp4", FILM.slice(1)), await save("small.mp4")];
  const refs = [large.ref, small.ref];
  // Only paths with "large" in them are refused; the other file goes through the real put.
  const refused = await sync(a, refs, [], ({ put }) => ({
    put: async (path, ...file) => (path.includes("large") ? "too-large" : put(path, ...file)),
  }));
  // The refused file is listed all the same, marked as lost, so that a later turn can send it.
  expect(refused).toMatchObject({ uploadedFiles: 1, refused: ["large.mp4"], files: [{ isLost: true }, {}] });
  // toMatchObject lets additional properties pass, so the absence of the mark needs a check of its
  // own.
  expect(refused.files[1]).not.toHaveProperty("isLost");

  const again = await sync(a, refs, refused.files);
  expect(again).toMatchObject({ uploadedFiles: 1, refused: [] });
  // Every download breaks off here, so B gets neither file, but that says nothing about the copies
  // on the server. The next turn, without the fault, brings both.
  const cut = await sync(b, refs, again.files, () => ({ get: () => Promise.reject(new BrokenDownloadError()) }));
  expect(cut, "the server may well have it").toMatchObject({
    lacking: ["large.mp4", "small.mp4"],
    files: again.files,
  });
  expect(await sync(b, refs, cut.files)).toMatchObject({ lacking: [], uploadedFiles: 0, files: again.files });
});

test("a file that was changed while nobody watched goes out as it is, once, and replaces one that is gone", async () => {
  const { ref, record } = await save("three.mp4");
  const before = await sync(a, [ref], []);
  await sync(b, [ref], before.files);
  await rm(onDisk(b, ref));
  // Written past the machine's own file service, so its record still holds the old hash and only
  // the file itself shows the change.
  await writeFile(onDisk(a, ref), "a shorter film");
  const changed = await sync(a, [ref], []);
  expect(changed.files[0]?.sha256).not.toBe(record.sha256);
  // The second turn must already know the new hash; otherwise the file would go out again each
  // time.
  expect(await sync(a, [ref], changed.files)).toMatchObject({ uploadedFiles: 0, hashes: [changed.files[0]?.sha256] });
  // B's copy was deleted above, so it takes the new version instead of sending an old one.
  expect(await sync(b, [ref], changed.files)).toMatchObject({ uploadedFiles: 0, files: changed.files });
  expect(await readFile(onDisk(b, ref), "utf8")).toBe("a shorter film");
});

test("a file that was changed before it first went out is listed as what went", async () => {
  const { ref, record } = await save("five.mp4");
  // Only the first ten bytes stay and the length is the same, so the size alone doesn't give the
  // change away. The copy leaves FILM whole for the other tests.
  await writeFile(onDisk(a, ref), FILM.slice().fill(1, 10));
  const { files } = await sync(a, [ref], []);
  expect(files[0]?.sha256).not.toBe(record.sha256);
  expect(await sync(a, [ref], files)).toMatchObject({ uploadedFiles: 0, files, hashes: [files[0]?.sha256] });
});

test("what has no place here stops nothing, and stays on the server", async () => {
  const { ref } = await save("four.mp4");
  const { files } = await sync(a, [ref], []);
  const [entry] = files;
  // The first path climbs out of the workspace, the second aims into .lumavane, and the third
  // belongs to a project that isn't here. The last two clash with four.mp4: the same asset under
  // another path, and another asset at the same path.
  const strange = [
    { ...ref, assetId: "x", relativePath: "assets/../../x" },
    { ...ref, assetId: "y", relativePath: ".lumavane/assets.json" },
    { ...ref, projectId: "unknown" },
    { ...ref, relativePath: "assets/other.mp4" },
    { ...ref, assetId: "z" },
  ];
  // B needs the real file first, or the last two refs would have nothing to clash with.
  await sync(b, [ref], files);
  // Each ref gets the real entry under its own key, so the file is there on the server and only
  // its place here is wrong.
  const listed = strange.map((one) => ({ ...entry, storageKey: collectMedia(one)[0]?.key }) as WebdavFileEntry);
  expect(await sync(b, strange, listed)).toMatchObject({ uploadedFiles: 0, files: listed });

  if (!b) throw new Error("no machine");
  // A workspace folder that doesn't exist, like one on a drive that isn't connected: the entries
  // must outlive that too.
  const unplugged = { ...b, workspacePath: join(home, "unplugged") };
  expect(await sync(unplugged, [ref], files)).toMatchObject({ uploadedFiles: 0, files });
});
