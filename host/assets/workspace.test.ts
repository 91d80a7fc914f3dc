/*
 * Runs workspace moves, asset writes and lookups of renamed homes against real temporary folders,
 * and checks both the answers and what lies on disk afterwards. The tests start from one helper,
 * which makes a fresh home, a project folder in it, and a store and a move function that share one
 * queue object. That sharing lets a write see a move that is under way. A move makes the old
 * folder's name lead to the new folder until the new one is named itself or the moves are
 * forgotten, so the order of writes within a test matters. Later tests simulate disks that vanish
 * and homes that are renamed or copied.
 */
import { once } from "node:events";
import { existsSync } from "node:fs";
import {
  cp,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  readlink,
  realpath,
  rename,
  rm,
  symlink,
  utimes,
  writeFile,
} from "node:fs/promises";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { ProjectFileAssetRef as Ref } from "../../web/src/types/media.ts";
import { StreamedBlob } from "../shell/streamed-blob.ts";
import { digestBytes } from "./files.ts";
import { createMountedFolders } from "./mounted-folders.ts";
import { noteHome, workspaceNow } from "./moved-home.ts";
import { createProjectAssetStore } from "./project-store.ts";
import { ensureWorkspaceDir, relocateProjectWorkspace } from "./workspace.ts";
import { WorkspaceQueues } from "./workspace-queues.ts";

/**
 * The real path is taken first because folders are answered as real paths, and the temporary
 * folder may itself lie behind a link. New queues for each call keep the moves of one test out of
 * the next.
 */
async function setUp() {
  const home = await realpath(await mkdtemp(join(tmpdir(), "workspace-")));
  const queues = new WorkspaceQueues();
  const store = createProjectAssetStore(queues);
  const source = await ensureWorkspaceDir(home, "p", "Film");
  // The content of a written file is its own name, so a test that finds "a.png" in a file knows
  // which write put it there.
  const write = (workspacePath: string, name: string) =>
    store.writeBytes({
      projectId: "p",
      workspacePath,
      name,
      mimeType: "",
      bytes: new TextEncoder().encode(name),
      source: { type: "generated" },
    });
  const move = async (targetPath: string, sourcePath = source, projectId = "p") =>
    (await relocateProjectWorkspace({ projectId, sourcePath, targetPath }, queues)).path;
  return { home, queues, store, source, write, move };
}

test("a folder is named after the first title and the end of the project's id", async () => {
  const { home } = await setUp();
  // The last eight characters of this id, "Hi6B-myT", end the folder's name. In the title, the
  // colon and the space after it become a single hyphen.
  const id = "V1StGXR8_Z5jdHi6B-myT";
  const path = join(home, "My-Film-Part-2-Hi6B-myT");
  expect(await ensureWorkspaceDir(home, id, "My Film: Part 2")).toBe(path);
  // Asking again is harmless: making the folder recursively accepts one that exists, and the same
  // path comes back.
  expect(await ensureWorkspaceDir(home, id, "My Film: Part 2")).toBe(path);
  // An empty title gives "project". The id ".." passes the check, but behind the prefix it is part
  // of an ordinary name and doesn't lead to the parent folder.
  expect(await ensureWorkspaceDir(home, "..", "")).toBe(join(home, "project-.."));
  for (const bad of ["a/b", "a b", ""])
    await expect(ensureWorkspaceDir(home, bad, "")).rejects.toThrow("非法项目 id：");
});

test("a move copies everything, keeps the old folder and can be repeated", async () => {
  const { home, store, source, write, move } = await setUp();
  const { ref } = await write(source, "a.png");
  const target = join(home, "elsewhere");
  // The slash at the end disappears when the target is resolved, so it equals the source and
  // nothing is copied.
  expect(await move(`${source}/`)).toBe(source);
  // Whoever looks at an empty folder leaves these there.
  await mkdir(target);
  for (const file of [".DS_Store", "desktop.ini"]) await writeFile(join(target, file), "");
  expect(await move(target)).toBe(target);
  // The target is full by now, yet it belongs to this project, so the same request gives the same
  // answer and no refusal.
  expect(await move(target)).toBe(target);
  for (const folder of [source, target]) expect(await readFile(join(folder, ref.relativePath), "utf8")).toBe("a.png");
  expect((await store.read({ workspacePath: target, ref })).record.assetId).toBe(ref.assetId);
});

test("a move that was cut off is taken up again, whatever it had copied", async () => {
  const { home, source, write, move } = await setUp();
  const { ref } = await write(source, "a.png");
  const list = join(source, ".lumavane/assets.json");
  // Puts a null in front of the first listed asset, so the list holds an entry that is no asset.
  // The replacement depends on the exact spacing of the JSON; with other spacing it would change
  // nothing.
  await writeFile(list, (await readFile(list, "utf8")).replace('"assets": [', '"assets": [null,'));
  const target = join(home, "elsewhere");
  // A socket can't be copied.
  const obstacle = createServer().listen(join(source, "socket"));
  // The socket exists as a file only once the server listens.
  await once(obstacle, "listening");
  await expect(move(target)).rejects.toThrow("socket");
  // The list has arrived although the copy failed. It names the project, and so the second attempt
  // may take a folder that is no longer empty.
  expect(await readFile(join(target, ".lumavane/assets.json"), "utf8")).toBe(await readFile(list, "utf8"));
  // Closing the server removes the socket's file, which clears the way for the second attempt.
  obstacle.close();
  await once(obstacle, "close");
  expect(await move(target)).toBe(target);
  expect(await readFile(join(target, ref.relativePath), "utf8")).toBe("a.png");
});

test("a move never takes a folder that isn't free, and fails when a file doesn't arrive", async () => {
  const { home, source, write, move } = await setUp();
  const { ref } = await write(source, "a.png");
  const folder = async (name: string, file: string, content: string) => {
    await mkdir(join(home, name, ".lumavane"), { recursive: true });
    await writeFile(join(home, name, file), content);
    return join(home, name);
  };
  const foreign = '{"app":"lumavane","version":1,"projectId":"q","assets":[]}';
  // A path through this link doesn't look as if it lay in the source. Only the real path of the
  // target shows it, so the check is made a second time after resolving.
  await symlink(source, join(home, "back"));
  const used = await folder("used", "notes.txt", "mine");
  const other = await folder("other", ".lumavane/assets.json", foreign);
  // Each target fails for its own reason: not absolute, inside the source by its text, inside it
  // through the link, a file, a folder without a list, and a folder whose list names project "q".
  const refused: [string, string][] = [
    ["relative", "目标目录必须是绝对路径：relative"],
    [join(source, "sub"), "目标目录不能在源工作区内："],
    [join(home, "back", "sub"), "目标目录不能在源工作区内："],
    [join(used, "notes.txt"), "目标已存在且不是目录，拒绝覆盖："],
    [used, `目标目录非空且未声明所属项目，拒绝覆盖：${used}`],
    [other, `目标目录属于其他项目，拒绝覆盖：${other}`],
  ];
  for (const [target, refusal] of refused) await expect(move(target)).rejects.toThrow(refusal);
  // Here the source belongs to "q" while the request says "p", so the owner is checked before
  // anything is copied.
  await expect(move(join(home, "x"), other)).rejects.toThrow("资产索引属于其他项目，拒绝覆盖：");
  await expect(move(join(home, "x"), source, "a/b")).rejects.toThrow("非法项目 id：a/b");
  // The list still names the file. Copying alone wouldn't notice the gap; the check of the listed
  // files at the end does.
  await rm(join(source, ref.relativePath));
  await expect(move(join(home, "x"))).rejects.toThrow(`资产文件缺失，拒绝绑定：${ref.relativePath}`);
  expect(await readFile(join(used, "notes.txt"), "utf8")).toBe("mine");
});

test("what is written during a move lands in the new folder, until that folder is asked for by its name", async () => {
  const { home, store, source, write, move } = await setUp();
  await write(source, "a.png");
  const target = join(home, "elsewhere");
  const moving = move(target);
  // The move isn't awaited before this write, so the write waits behind it and then goes to the
  // new folder.
  const during = await write(source, "b.png");
  expect(await moving).toBe(target);
  // After the move the old name still leads to the new folder, for reading as well as for writing.
  const late = await write(source, "c.png");
  for (const { ref } of [during, late]) {
    expect(await store.stat({ workspacePath: source, ref })).toMatchObject({ status: "ready" });
    expect(await readFile(join(target, ref.relativePath), "utf8")).toMatch(/^[bc]\.png$/);
  }
  // Naming the new folder ends the redirection. From here the old path means the old folder again,
  // as "e.png" shows.
  await write(target, "d.png");
  const { ref } = await write(source, "e.png");
  expect(await readFile(join(source, ref.relativePath), "utf8")).toBe("e.png");

  // The way back works though the old folder is in use, because its list names the same project.
  // Now the other name is the one that is redirected.
  expect(await move(source, target)).toBe(source);
  const back = await write(target, "f.png");
  expect(await readFile(join(source, back.ref.relativePath), "utf8")).toBe("f.png");
});

test("a film that is still arriving when its project moves to another disk goes there when it is whole", async () => {
  const { home, store, source, write, move } = await setUp();
  await write(source, "a.png");
  // Holds back the second half of the film until the move is over.
  const rest = Promise.withResolvers<void>();
  // The announced size is four bytes, which come as "fi" and "lm".
  const film = new StreamedBlob(4, async function* () {
    yield Buffer.from("fi");
    await rest.promise;
    yield Buffer.from("lm");
  });
  const input = { projectId: "p", name: "a.mp4", mimeType: "", source: { type: "generated" } } as const;
  const arriving = store.writeBytes({ ...input, workspacePath: source, bytes: film });
  // Two entries are the "generated" folder and the unfinished film. Moving earlier could miss the
  // case that is meant here.
  await vi.waitFor(async () => expect(await readdir(join(source, "assets"))).toHaveLength(2));
  // From another machine.
  const synced = await store.arrivalIn(source);
  await writeFile(synced.path, "film");

  // Where it exists, this is a file system in memory, so the target is on another device and a
  // plain rename from the source can't reach it. Elsewhere the test runs within one disk.
  const disk = existsSync("/dev/shm") ? "/dev/shm" : home;
  const target = await move(await mkdtemp(join(disk, "moved-")));
  // The unfinished film and the synced file aren't copied; only finished assets go along.
  expect(await readdir(join(target, "assets"))).toEqual(["generated"]);
  // The page names the new folder from now on.
  await write(target, "b.png");
  // The old name is no longer redirected after the write above, yet this film began before the
  // move and must still follow it.
  rest.resolve();
  const { ref } = await arriving;
  expect(await readFile(join(target, ref.relativePath), "utf8")).toBe("film");

  const relativePath = "assets/imported/b.mp4";
  const identity = { assetId: "b", relativePath, revision: 1, originalName: "b.mp4", kind: "video" } as const;
  // The request names the old folder, but the arrival was begun there before the move, so the file
  // has to end in the new one.
  await store.restoreArrived(
    { ...input, ...identity, workspacePath: source },
    synced,
    digestBytes(Buffer.from("film")),
  );
  expect(await readFile(join(target, relativePath), "utf8")).toBe("film");
  // Without the force option this fails for a path that doesn't exist, so the synced file is still
  // there after it was restored. What remains shows that the film's own unfinished file was
  // cleared away.
  await rm(synced.path);
  expect(await readdir(join(source, "assets"))).toEqual(["generated"]);
  await rm(target, { recursive: true });
});

test("a new document knows nothing of moves: what it names is meant", async () => {
  const { home, queues, source, write, move } = await setUp();
  await write(source, "a.png");
  await move(join(home, "first"));
  // Without this the old path would still lead to the first target, and the next move wouldn't
  // start from the old folder.
  queues.forgetMoves();
  const moving = move(join(home, "second"));
  const during = write(source, "b.png");
  // Gives the move and the write a turn of the event loop to get going, so that the moves are
  // forgotten in the middle of one.
  await new Promise((resolve) => setImmediate(resolve));
  queues.forgetMoves();
  await moving;
  // Both the write that waited and the one after it stay in the old folder, since the finished
  // move must not bring the redirection back.
  for (const { ref } of [await during, await write(source, "c.png")]) {
    expect(await readFile(join(source, ref.relativePath), "utf8")).toMatch(/^[bc]\.png$/);
  }
});

test("a project whose folder was deleted takes files again, but only in the program's own folder", async () => {
  const { home, queues, source, write, move } = await setUp();
  const moved = await move(join(home, "disk", "film"));
  queues.forgetMoves();
  // Only folders below this one may be made again when they are missing.
  queues.renewBelow(join(home, "own"));
  const own = await ensureWorkspaceDir(join(home, "own"), "p", "Film");
  // The project's folder in "own" goes too, with its parent, so the write below has to make both
  // again.
  for (const folder of [source, moved, join(home, "own")]) await rm(folder, { recursive: true });
  expect((await write(own, "a.png")).ref.relativePath).toMatch(/a--/);
  // A disk that isn't there now may come back.
  for (const folder of [source, moved]) await expect(write(folder, "a.png")).rejects.toThrow("ENOENT");
});

test("a folder that the user chooses for one that is gone or begun anew keeps all that it holds", async () => {
  const { home, store, source, write, move } = await setUp();
  const { ref } = await write(source, "a.png");
  const renamed = join(home, "renamed");
  await rename(source, renamed);
  // The source is gone, so the target would be taken as it is. It has to pass the same ownership
  // checks as the target of a copy.
  await expect(move(home)).rejects.toThrow("目标目录非空且未声明所属项目，拒绝覆盖：");
  await expect(move(renamed, source, "q")).rejects.toThrow("目标目录属于其他项目，拒绝覆盖：");
  // Nothing can be copied, so the folder is accepted because it holds this project's list, and the
  // old path isn't made again.
  expect(await move(renamed)).toBe(renamed);
  expect(existsSync(source)).toBe(false);

  // The project has begun anew under the old path. Moving now joins both: the file that was in the
  // renamed folder and the later one are ready afterwards.
  await mkdir(source);
  const later = await write(source, "b.png");
  expect(await move(renamed)).toBe(renamed);
  for (const one of [ref, later.ref]) {
    expect(await store.stat({ workspacePath: renamed, ref: one })).toMatchObject({ status: "ready" });
  }
});

test("a move whose disk goes meanwhile fails, for the new folder holds only a part", async () => {
  const { home, queues, source, write, move } = await setUp();
  await write(source, "a.png");
  // The source is there when the request starts and disappears during the copy. The error must
  // come through, as taking the target is meant only for a source that was missing from the start.
  vi.spyOn(queues, "move").mockImplementation(async () => {
    await rm(source, { recursive: true });
    throw new Error("EIO");
  });
  await expect(move(join(home, "elsewhere"))).rejects.toThrow("EIO");
});

test("what lay below a home folder that was renamed is found below the new one, and nothing else is", async () => {
  const { home: root, write } = await setUp();
  const [old, home] = [join(root, "old"), join(root, "new")];
  const workspaces = join(old, "lumavane-workspace");
  const film = await ensureWorkspaceDir(workspaces, "p", "Film");
  await write(film, "a.png");
  // A project without any files has no list that could show whose folder it is, but it must be
  // found too.
  const empty = await ensureWorkspaceDir(workspaces, "not-begun", "Film");
  // A folder that the user chose, outside the one where the program makes its own.
  const chosen = join(old, "Films", "p");
  await mkdir(join(old, "Films"));
  await cp(film, chosen, { recursive: true });
  const now = (projectId: string, folder: string) => workspaceNow(home, projectId, folder);
  await noteHome(old, []);

  // As long as both are there, the project has the one that it knows.
  await cp(old, home, { recursive: true });
  await noteHome(home, [film]);
  // Both homes hold the project, so the path that it knows wins over the copy.
  expect(await now("p", film)).toBe(film);
  await rm(old, { recursive: true });
  for (const [projectId, folder] of [
    ["p", film],
    ["p", chosen],
    ["not-begun", empty],
  ] as const) {
    expect(await now(projectId, folder)).toBe(folder.replace(old, home));
  }
  // The agent may have worked there, in a folder that was made again for it.
  await mkdir(film, { recursive: true });
  // An empty project folder and a file left by looking don't make the old home inhabited.
  await writeFile(join(old, ".DS_Store"), "");
  expect(await now("p", film)).toBe(film.replace(old, home));
  // These stay as they were asked: a folder of another project, a path below no known home, and
  // one that already lies in the present home.
  for (const [projectId, folder] of [
    ["q", film],
    ["p", "/gone/p"],
    ["p", join(home, "gone")],
  ] as const) {
    expect(await now(projectId, folder)).toBe(folder);
  }
  // A real file means that the old home is in use again, so its paths are taken at their word.
  await writeFile(join(old, "notes.txt"), "Somebody lives here");
  expect(await now("p", film)).toBe(film);
});

test("a folder on a disk that is away is never looked for in the home folder, where an old copy may lie", async () => {
  const { home: root, write } = await setUp();
  const homes = join(root, "home");
  const home = join(homes, "me");
  const copy = await ensureWorkspaceDir(join(home, "lumavane-workspace"), "p", "Film");
  await write(copy, "a.png");
  // A disk that leaves an empty folder, two that leave nothing, and one with a home that this one was copied from.
  const [emptied, gone, otherHomes] = [join(homes, "disk"), join(root, "disk"), join(root, "other/Users")];
  await mkdir(emptied);
  const folders = [emptied, gone, join(otherHomes, "me")].map((disk) => copy.replace(home, disk));
  // The first round asks when the home has just been noted for the first time, the second when it
  // was noted before. The flag is in the comparison only to tell a failure's round.
  for (const isNoted of [false, true]) {
    await noteHome(home, folders);
    for (const folder of folders) expect([isNoted, await workspaceNow(home, "p", folder)]).toEqual([isNoted, folder]);
  }
});

test("a home on another disk that this one was copied from may be away too, once it was seen beside it", async () => {
  const { home, write } = await setUp();
  const old = await mkdtemp("/dev/shm/home-");
  const film = await ensureWorkspaceDir(join(old, "lumavane-workspace"), "p", "Film");
  await write(film, "a.png");
  await noteHome(old, []);
  await cp(old, home, { recursive: true });
  // The other disk goes before both homes were noted side by side, so the old home passes for a
  // renamed one and the copy is found.
  await rename(old, `${old}-away`);
  expect(await workspaceNow(home, "p", film)).toBe(film.replace(old, home));
  await rename(`${old}-away`, old);
  // Now both are present when the home is noted. After that, a missing old home counts as away,
  // and its path is left alone.
  await noteHome(home, []);
  await rm(old, { recursive: true });
  expect(await workspaceNow(home, "p", film)).toBe(film);
});

test("a home that was renamed before the program noted its homes is known by the folders that it made there", async () => {
  const { home: root, write } = await setUp();
  const [old, home] = [join(root, "old"), join(root, "new")];
  const film = await ensureWorkspaceDir(join(old, "lumavane-workspace"), "p", "Film");
  await write(film, "a.png");
  await rename(old, home);
  // The old home was never noted. It is learned from a project folder that is missing at its old
  // path but present at the matching place below the new home.
  await noteHome(home, [film]);
  // Conversations name the old folder for ever.
  await noteHome(home, []);
  expect(await workspaceNow(home, "p", film)).toBe(film.replace(old, home));
});

test("a project that has a whole disk for itself takes nothing into the empty folder that the disk leaves", async () => {
  const { home, queues, source, write, move } = await setUp();
  const disk = await move(join(home, "disk"));
  // Stands for the mount points of the system; the test changes it to plug and unplug the disk.
  const mounted = new Set([disk]);
  // Each call opens the same file with a new object, as a restart of the program would.
  const start = () => createMountedFolders(join(home, "mounted.json"), async () => mounted);
  await start().note([source, disk]);
  queues.isAway = start().isAway;
  const { ref } = await write(disk, "a.png");
  // Together these three steps imitate an unmounted disk: its content is elsewhere, an empty
  // folder remains, and the system no longer lists it as mounted.
  await rename(disk, join(home, "away"));
  await mkdir(disk);
  mounted.clear();
  // The folder exists, but it was noted as a mounted disk and isn't one now, so it is treated as
  // missing.
  await expect(write(disk, "b.png")).rejects.toThrow("ENOENT");
  await expect(move(join(home, "elsewhere"), disk)).rejects.toThrow("ENOENT");
  expect(await readdir(disk)).toEqual([]);
  // With the old folder counted as missing, the one that the user points to is taken with what it
  // holds.
  expect(await move(join(home, "away"), disk)).toBe(join(home, "away"));
  expect((await write(join(home, "away"), "b.png")).ref.relativePath).not.toBe(ref.relativePath);
});

test("a move back into a folder that was used since replaces nothing newer there, and lists what is there", async () => {
  const { home, store, source, write, move } = await setUp();
  const refs = await Promise.all(
    ["new", "old", "half", "edited", "backup", "unseen"].map((name) => write(source, `${name}.txt`)),
  );
  // The mapped array has lost its length for the compiler, so the six names need the cast.
  const [newer, older, half, edited, backup, unseen] = refs.map(({ ref }) => ref) as [Ref, Ref, Ref, Ref, Ref, Ref];
  for (const name of ["footage", "sounds"]) await symlink(home, join(source, name));
  const target = await move(join(home, "disk"));
  // Besides adding a file that only the target has, this names the target, so the old path means
  // the old folder from here on.
  const own = (await write(target, "own.txt")).ref;
  const at = (folder: string, ref: Ref) => join(folder, ref.relativePath);
  const soon = new Date(Date.now() + 10_000);
  // Both files get new content with a time of 1970 and are listed anew. The date alone would pick
  // the wrong side, so the changed content has to count.
  for (const [folder, ref, text] of [
    [target, newer, "newer"],
    [source, backup, "from a backup"],
  ] as const) {
    await writeFile(at(folder, ref), text);
    await utimes(at(folder, ref), 0, 0);
    await store.refresh({ workspacePath: folder, ref });
  }
  // Nobody watched.
  await writeFile(at(source, unseen), "from a backup");
  await utimes(at(source, unseen), 0, 0);
  // As long as "edited.txt" and not refreshed in the list, so neither the size nor the list gives
  // the change away.
  await writeFile(at(target, edited), "Edited.txt");
  // Two of eight bytes, like a copy that was cut off. The whole file from the source has to
  // replace it.
  await writeFile(at(target, half), "ha");
  await writeFile(at(source, older), "older no more");
  // Ten seconds ahead makes the source's version clearly the later one.
  await utimes(at(source, older), soon, soon);
  await store.refresh({ workspacePath: source, ref: older });
  await mkdir(join(source, "notes"));
  await writeFile(join(source, "notes/a.txt"), "a");
  // The link now points elsewhere in the source only, and the target's link has to follow. The
  // other link is the same on both sides.
  await rm(join(source, "sounds"));
  await symlink(tmpdir(), join(source, "sounds"));

  expect(await move(target)).toBe(target);
  for (const [ref, text] of [
    [newer, "newer"],
    [edited, "Edited.txt"],
    [half, "half.txt"],
    [older, "older no more"],
    [backup, "from a backup"],
    [own, "own.txt"],
  ] as const) {
    // Reads through the list and compares the record with a digest of the expected text, so a
    // right file with an outdated entry fails too.
    const { bytes, record } = await store.read({ workspacePath: target, ref });
    expect(Buffer.from(bytes as Uint8Array).toString()).toBe(text);
    expect(record).toMatchObject(digestBytes(Buffer.from(text)));
  }
  expect(await readFile(at(target, unseen), "utf8")).toBe("from a backup");
  expect(await readFile(join(target, "notes/a.txt"), "utf8")).toBe("a");
  expect(await Promise.all(["footage", "sounds"].map((name) => readlink(join(target, name))))).toEqual([
    home,
    tmpdir(),
  ]);
});
