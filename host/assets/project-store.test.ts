/*
 * Runs the project store against real temporary folders and checks what ends up on disk as well as
 * what it returns. One store serves all tests, and those that touch the disk make their own
 * workspace, so lists and files don't mix. The tests go from writing, importing and restoring to
 * files that are listed again, changes from outside, leftovers and linked folders. Several wait
 * for the file watcher, which tells of changes with a delay, so they poll or pause rather than
 * expect an event at once. The last one checks file names alone.
 */
import { randomUUID } from "node:crypto";
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { sanitizeProjectAssetFileName } from "#lib/assets/names.ts";
import type { ProjectAssetChange, ProjectAssetSource } from "#lib/assets/records.ts";
import type { ProjectFileAssetRef } from "../../web/src/types/media.ts";
import { StreamedBlob } from "../shell/streamed-blob.ts";
import { hashBytes } from "./files.ts";
import { createProjectAssetStore } from "./project-store.ts";
import { WorkspaceQueues } from "./workspace-queues.ts";

const store = createProjectAssetStore(new WorkspaceQueues());
// The next test uses the same store again, so closing has to end its watches and still leave it
// usable.
afterEach(() => store.close());

const text = (content: string) => new TextEncoder().encode(content);
const temporaryFolder = () => mkdtemp(join(tmpdir(), "assets-"));
/**
 * Reads the list from disk and not through the store, so that a remembered copy can't hide a write
 * that never happened.
 */
const manifestOf = async (workspace: string) =>
  JSON.parse(await readFile(join(workspace, ".lumavane/assets.json"), "utf8"));
/**
 * Counts files at any depth but no folders. For a whole workspace the list itself counts as one.
 */
const filesOf = async (folder: string) =>
  (await readdir(folder, { recursive: true, withFileTypes: true })).filter((entry) => entry.isFile()).length;

/**
 * The key "note" stands for whatever the program doesn't know. It has to come back in the record
 * unchanged.
 */
const generated: ProjectAssetSource = { type: "generated", nodeId: "n", note: "kept" };
/**
 * The type is left empty on purpose, so the kind has to come from the name.
 */
const write = (workspacePath: string, name = "My photo (1).PNG", content = "picture") =>
  store.writeBytes({ projectId: "p", workspacePath, name, mimeType: "", bytes: text(content), source: generated });

test("a file that arrives as a blob is listed with its size and hash; of one that breaks off nothing stays", async () => {
  const workspacePath = await temporaryFolder();
  const input = { projectId: "p", workspacePath, name: "film.mp4", mimeType: "video/mp4", source: generated };
  // The pieces have 2 and 6 bytes, which makes up the 8 that the blob announces.
  const film = new StreamedBlob(8, async function* () {
    yield text("a ");
    yield text("film..");
  });
  const { record } = await store.writeBytes({ ...input, bytes: film });
  expect(record).toMatchObject({ bytes: 8, sha256: hashBytes(text("a film..")), kind: "video" });
  expect(await readFile(join(workspacePath, record.relativePath), "utf8")).toBe("a film..");

  // Announces 8 bytes as well, but breaks off after 2.
  const cut = new StreamedBlob(8, async function* () {
    yield text("a ");
    throw new Error("The page has gone");
  });
  await expect(store.writeBytes({ ...input, bytes: cut })).rejects.toThrow("The page has gone");
  // The one file is the first film. Half of the second, even under a temporary name, would make it
  // two.
  expect(await filesOf(join(workspacePath, "assets"))).toBe(1);
  expect(await manifestOf(workspacePath)).toMatchObject({ assets: [record] });
});

test("files written together are all listed, each with its place, size and hash", async () => {
  const workspacePath = await temporaryFolder();
  // Both begin before either has ended. If each read the list and wrote it back on its own, one
  // record would be lost.
  const [first, second] = await Promise.all([write(workspacePath), write(workspacePath)]);
  // The name on disk is made readable, with the first eight characters of the id and a
  // small-letter extension, while originalName stays as given. The empty type becomes the general
  // one, yet the kind is still "image".
  expect(first.record).toEqual({
    backend: "project-file",
    assetId: first.ref.assetId,
    projectId: "p",
    relativePath: `assets/generated/images/My-photo-1--${first.ref.assetId.slice(0, 8)}.png`,
    revision: 1,
    originalName: "My photo (1).PNG",
    kind: "image",
    mimeType: "application/octet-stream",
    bytes: 7,
    sha256: hashBytes(text("picture")),
    createdAt: first.record.updatedAt,
    updatedAt: first.record.updatedAt,
    source: generated,
  });
  expect(await manifestOf(workspacePath)).toEqual({
    app: "lumavane",
    version: 1,
    projectId: "p",
    assets: [first.record, second.record],
  });
  // A node may hold a reference from before an edit. Its old revision doesn't keep the file from
  // being found, and the present record comes back.
  const older = { ...first.ref, revision: 0 };
  expect(await store.read({ workspacePath, ref: older })).toMatchObject({ record: first.record });
  await rm(join(workspacePath, first.ref.relativePath));
  // A deleted file is an answer here and not an error, though the list still names it.
  expect(await store.stat({ workspacePath, ref: first.ref })).toEqual({ status: "missing" });
});

test("names that come in parts, as macOS tells them, are put together, and files that have such names are found", async () => {
  const workspacePath = await temporaryFolder();
  // NFD splits "ü" into a letter and its mark, and "ガ" into two signs as well. Both the record's
  // name and its path have to be in the composed form.
  const { record } = await write(workspacePath, "Grüße ガ.png".normalize("NFD"));
  expect(record).toMatchObject({ originalName: "Grüße ガ.png", relativePath: expect.stringContaining("/Grüße-ガ--") });

  // A restored file keeps the path it came with, here in parts, so the list can hold such names
  // too.
  const relativePath = "assets/imported/한글--1.png".normalize("NFD");
  const stored = { projectId: "p", workspacePath, assetId: "1", relativePath, revision: 1, originalName: "" };
  const file = { kind: "image", mimeType: "image/png", bytes: text("old"), source: generated } as const;
  const { ref } = await store.restore({ ...stored, ...file });
  const heard = vi.fn();
  await store.watch("p", workspacePath, heard);
  await writeFile(join(workspacePath, relativePath), "new");
  await vi.waitFor(() => expect(heard).toHaveBeenCalled());
  // The same path in composed form: as plain strings the two differ.
  const asTold = { ...ref, relativePath: relativePath.normalize() };
  // The watcher has already counted the edit, so nothing is left to tell. The revision below is 2
  // and not 3.
  expect(await store.refresh({ workspacePath, ref: asTold })).toBeUndefined();
  expect((await store.read({ workspacePath, ref })).record).toMatchObject({ revision: 2, relativePath });
});

// In turn: broken JSON, a later version, another program's list and another project's. The message
// ends with the path of the list.
test.each([
  ["{", "资产索引损坏，拒绝覆盖："],
  ['{"app":"lumavane","version":2,"projectId":"p","assets":[]}', "资产索引版本不受支持，拒绝覆盖："],
  ['{"app":"other","version":1,"projectId":"p","assets":[]}', "资产索引版本不受支持，拒绝覆盖："],
  ['{"app":"lumavane","version":1,"projectId":"q","assets":[]}', "资产索引属于其他项目，拒绝覆盖："],
])("a manifest that can't be used, %s, is never written over", async (content, refusal) => {
  const workspacePath = await temporaryFolder();
  const path = join(workspacePath, ".lumavane/assets.json");
  await mkdir(join(workspacePath, ".lumavane"));
  await writeFile(path, content);
  await expect(write(workspacePath)).rejects.toThrow(`${refusal}${path}`);
  expect(await readFile(path, "utf8")).toBe(content);
  // The list is the only file, so the refused picture has left nothing behind.
  expect(await filesOf(workspacePath)).toBe(1);
});

test("what nobody here knows survives a rewrite, and a file that can't be listed is taken away again", async () => {
  const workspacePath = await temporaryFolder();
  const folder = join(workspacePath, ".lumavane");
  await mkdir(folder);
  // Nested "assets" keys and a null among the records are the hard cases. The list is put together
  // by splitting the text at the outer "assets", which only its indentation tells from the inner
  // ones.
  const assets = [{ assetId: "a", mark: [{ assets: [] }] }, null];
  const foreign = { app: "lumavane", version: 1, projectId: "p", assets, more: [{ assets: ["三"] }] };
  await writeFile(join(folder, "assets.json"), JSON.stringify(foreign));
  const { record } = await write(workspacePath);
  const expected = { ...foreign, assets: [...foreign.assets, record] };
  // Compared as text, so order of keys, indentation and the last newline count too.
  expect(await readFile(join(folder, "assets.json"), "utf8")).toBe(`${JSON.stringify(expected, null, 2)}\n`);

  await rm(folder, { recursive: true });
  // A folder in the place of the list makes reading it fail with an error other than "missing", so
  // the write can't go on with an empty list.
  await mkdir(join(folder, "assets.json"), { recursive: true });
  await expect(write(workspacePath)).rejects.toThrow("EISDIR");
  // This is the picture from the first write. The second one's file is gone again, and the folder
  // named assets.json doesn't count.
  expect(await filesOf(workspacePath)).toBe(1);
});

test("only regular files are copied in", async () => {
  const [workspacePath, outside] = [await temporaryFolder(), await temporaryFolder()];
  const file = join(outside, "deck.pptx");
  await writeFile(file, "slides");
  await symlink(file, join(outside, "link"));
  const copy = (sourcePath: string) =>
    store.importPath({ projectId: "p", workspacePath, sourcePath, name: "deck.pptx", mimeType: "", source: generated });
  expect((await copy(file)).record).toMatchObject({
    kind: "presentation",
    bytes: 6,
    sha256: hashBytes(text("slides")),
  });
  // A copy usually takes over the mode of its source, here read-only for all. The bit 0o200 lets
  // the owner write.
  await chmod(file, 0o444);
  const { ref } = await copy(file);
  expect((await stat(join(workspacePath, ref.relativePath))).mode & 0o200, "a copy can be edited").toBeTruthy();
  // The link leads to the very file that was just imported, so it is refused for being a link and
  // not for its content.
  await expect(copy(join(outside, "link"))).rejects.toThrow("不允许导入符号链接：");
  await expect(copy(outside)).rejects.toThrow("只允许导入普通文件：");
});

test("a restored file keeps its identity, and nothing is restored to another place or over other content", async () => {
  const workspacePath = await temporaryFolder();
  const outside = await temporaryFolder();
  await mkdir(join(workspacePath, "assets"));
  // Two ways out of the workspace: a link to a folder, and one to a file that doesn't exist yet.
  // Writing through the second would create that file outside.
  await symlink(outside, join(workspacePath, "assets/out"));
  await symlink(join(outside, "nowhere"), join(workspacePath, "assets/dangling"));
  // Each call restores the same file "a", apart from what the change replaces.
  const restore = (change: object = {}) =>
    store.restore({
      projectId: "p",
      workspacePath,
      assetId: "a",
      relativePath: "assets/imported/a.png",
      revision: 4,
      originalName: "a.png",
      kind: "image",
      mimeType: "image/png",
      bytes: text("old"),
      source: { type: "webdav-restore" },
      ...change,
    });
  const first = await restore({ sha256: hashBytes(text("old")), createdAt: "2020-01-01T00:00:00.000Z" });
  expect(first.record).toMatchObject({ assetId: "a", revision: 4, createdAt: "2020-01-01T00:00:00.000Z" });
  await rm(join(workspacePath, first.ref.relativePath));
  // The file is gone but its record isn't. Restoring without a creation time has to give the first
  // record again, still with its time from 2020.
  expect(await restore()).toEqual(first);
  expect(await readFile(join(workspacePath, first.ref.relativePath), "utf8")).toBe("old");

  // Each case starts from "a" listed at assets/imported/a.png with the content "old". Other
  // spellings of a path, with doubled slashes, dots, a backslash or capitals, must count as the
  // same place. "assetsx/y" begins like the folder's name but doesn't lie in it.
  const refused: [object, string][] = [
    [{ bytes: text("new") }, "同一资产 id 内容冲突，拒绝覆盖：a"],
    [{ relativePath: "assets/b.png" }, "同一资产 id 已有不同路径，拒绝覆盖：a"],
    [{ assetId: "b" }, "目标文件已被其他资产占用，拒绝覆盖：assets/imported/a.png"],
    [{ assetId: "b", relativePath: "assets//imported/./a.png" }, "目标文件已被其他资产占用，拒绝覆盖："],
    [{ assetId: "b", sha256: "00" }, "恢复内容与声明哈希冲突，拒绝写入："],
    ...[".lumavane/assets.json", ".\\.lumavane//./ASSETS.json"].map((relativePath): [object, string] => [
      { relativePath },
      `目标路径是资产索引，拒绝恢复：${relativePath}`,
    ]),
    ...["", "../x", "/etc/x", "documents/x", "assets/../../x", "assets/out/x/y", "assets/dangling", "assetsx/y"].map(
      (relativePath): [object, string] => [
        { assetId: "b", relativePath },
        `项目资产目录之外的相对路径：${relativePath}`,
      ],
    ),
  ];
  for (const [change, refusal] of refused) await expect(restore(change)).rejects.toThrow(refusal);
  // Still empty, so neither link was written through.
  expect(await readdir(outside)).toEqual([]);
});

test("files that nodes name are listed again when the list is old or gone, for a sync too, and no others", async () => {
  const workspacePath = await temporaryFolder();
  const [picture, photo] = [await write(workspacePath), await write(workspacePath, "Photo.JPEG")];
  const list = join(workspacePath, ".lumavane/assets.json");
  // As a backup would bring it back: both files are on disk, but only the picture is listed.
  const older = JSON.stringify({ ...(await manifestOf(workspacePath)), assets: [picture.record] });
  const find = (refs: ProjectFileAssetRef[]) => store.find(refs.map((ref) => ({ workspacePath, ref })));
  await writeFile(list, older);
  const { bytes, sha256 } = photo.record;
  // The original name is rebuilt from the name on disk without its id, so "Photo.JPEG" comes back
  // as "Photo.jpeg". Size and hash are taken from the file again.
  const mended = { ...photo.ref, bytes, sha256, kind: "image", mimeType: "image/jpeg", originalName: "Photo.jpeg" };
  expect((await store.read({ workspacePath, ref: photo.ref })).record).toMatchObject(mended);

  // Now there is no list at all, and both files have to be found by their references alone.
  await rm(list);
  await symlink(join(workspacePath, picture.ref.relativePath), join(workspacePath, "assets/link.png"));
  for (const own of ["notes.txt", "assets/notes--2.txt"]) await writeFile(join(workspacePath, own), "private");
  const outside = ["assets/../notes.txt", "notes.txt", ".lumavane/assets.json"];
  // Whoever names a file chooses its id too.
  const places = ["assets/link.png", "assets", "assets/notes--2.txt", ...outside];
  // The ids are the positions, so "assets/notes--2.txt" is asked for with the id "2", which fits
  // its name. It is still refused, since only eight hex digits after the dashes count. The last
  // two name the real photo, once with a doubled slash and once rightly, but with ids that aren't
  // its own.
  const others = [...places, photo.ref.relativePath.replace("/", "//"), photo.ref.relativePath].map(
    (relativePath, at) => ({ ...photo.ref, assetId: `${at}`, relativePath }),
  );
  // Asked for twice at once, the photo gets two answers but, as the end shows, only one record.
  expect(await find([photo.ref, photo.ref])).toMatchObject([mended, mended]);
  expect(await find([picture.ref, ...others])).toMatchObject([picture.ref, ...others.map(() => null)]);
  // The photo comes first because it was asked for first. None of the refused places has been
  // added.
  expect((await manifestOf(workspacePath)).assets).toMatchObject([photo.ref, picture.ref]);
});

test("edits from outside become one new revision, deletions and returns are told, own writes are not", async () => {
  const workspacePath = await temporaryFolder();
  const events: ProjectAssetChange[] = [];
  await store.watch("p", workspacePath, (event) => events.push(event));
  const { record, ref } = await write(workspacePath);
  const path = join(workspacePath, ref.relativePath);
  // Nothing can be awaited for an event that must not come, so a pause gives a late one time to
  // arrive.
  const quiet = () => new Promise((resolve) => setTimeout(resolve, 300));
  // Waits for exactly one event, then pauses and counts again: a second one within that time fails
  // the test. Taking the events out leaves the list empty for the next step.
  const told = async (expected: object) => {
    await vi.waitFor(() => expect(events).toEqual([expected]), 15_000);
    await quiet();
    expect(events.splice(0)).toHaveLength(1);
  };
  await quiet();
  expect(events).toEqual([]);

  // Other programs write in place, and piece by piece.
  const edited = new Uint8Array(20_000_000);
  // So large that the watcher may well see it half written. Told too early, the size would be
  // wrong or the revision would rise more than once.
  await writeFile(path, edited);
  await told({ type: "changed", record: expect.objectContaining({ assetId: ref.assetId, revision: 2, bytes: 2e7 }) });
  expect((await manifestOf(workspacePath)).assets[0]).toMatchObject({ revision: 2, createdAt: record.createdAt });

  await rm(path);
  // The reference carries the revision of the edit, 2, and not the 1 that the first write
  // returned.
  await told({ type: "missing", ref: { ...ref, revision: 2 } });
  await writeFile(path, edited);
  // The same content has come back, so the revision stays 2.
  await told({ type: "changed", record: expect.objectContaining({ revision: 2 }) });
});

test("half a file that a killed program left behind goes, one that is being written stays", async () => {
  const workspacePath = await temporaryFolder();
  const folder = join(workspacePath, "assets/imported");
  await mkdir(folder, { recursive: true });
  // The first two have the form of the program's temporary names, with a random id before ".tmp".
  // The third is a user's file that merely ends the same way.
  const [left, writing, own] = [`a.mp4.${randomUUID()}.tmp`, `b.mp4.${randomUUID()}.tmp`, "notes.tmp"];
  for (const name of [left, writing, own]) await writeFile(join(folder, name), "half");
  const lastWeek = Date.now() / 1000 - 604_800;
  // Only the first is both old and named like the program's own. The second is too new, and the
  // third has the wrong name, so both stay.
  for (const name of [left, own]) await utimes(join(folder, name), lastWeek, lastWeek);
  // Nothing else is called: starting to watch is what clears leftovers away.
  await store.watch("p", workspacePath, () => {});
  await vi.waitFor(async () => expect((await readdir(folder)).sort()).toEqual([writing, own]), 15_000);
});

test("linked folders lead to files that aren't the program's: none is deleted or written there", async () => {
  const outside = await temporaryFolder();
  const foreign = join(outside, `a.mp4.${randomUUID()}.tmp`);
  await writeFile(foreign, "mine");
  // With the oldest possible date and a fitting name, it would be cleared away if the link were
  // followed.
  await utimes(foreign, 0, 0);
  for (const linked of ["assets", "assets/imported", ".lumavane"]) {
    const workspacePath = await temporaryFolder();
    await mkdir(join(workspacePath, "assets"));
    // A link can't be made where a folder already is. For the other two, "assets" stays a real
    // folder.
    if (linked === "assets") await rm(join(workspacePath, linked), { recursive: true });
    await symlink(outside, join(workspacePath, linked));
    // The link's name serves as the project id, so each round has a watch of its own in the shared
    // store.
    await store.watch(linked, workspacePath, () => {});
    // A picture goes to assets/generated, so a linked assets/imported isn't in its way and the
    // write would succeed.
    if (linked !== "assets/imported") await expect(write(workspacePath)).rejects.toThrow("之外");
  }
  // Clearing away may still be running after watch has returned, and a deletion would show only
  // later.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(await readdir(outside)).toHaveLength(1);
});

test("file names stay readable, whole and inside their folder", () => {
  // Each row has a name, an id and the expected result. The id "../../.." has nothing usable in
  // it, so nothing follows the dashes. "𠮷" takes two units in a string: after 39 letters, a cut at
  // 40 would leave half of it, so it is dropped whole.
  const names: [string, string, string][] = [
    [".env", "12345678-9", "env--12345678.bin"],
    ["report", "12345678-9", "report--12345678.bin"],
    ["!!!.txt", "12345678-9", "asset--12345678.txt"],
    ["a.JPEG", "../../..", "a--.jpeg"],
    [`${"a".repeat(39)}-b.x`, "1", `${"a".repeat(39)}--1.x`],
    [`${"a".repeat(39)}𠮷𠮷.png`, "1", `${"a".repeat(39)}--1.png`],
    [`-a${"-".repeat(300_000)}b.x`, "1", "a--1.x"],
    [`x.${"y".repeat(20)}`, "1", `x--1.${"y".repeat(16)}`],
  ];
  const begin = performance.now();
  for (const [name, id, expected] of names) expect(sanitizeProjectAssetFileName(name, id)).toBe(expected);
  // The 300,000 dashes are there for this: a pattern that tries again from each dash would take
  // billions of steps.
  expect(performance.now() - begin).toBeLessThan(1000);
});
