/*
 * Runs the read, edit and write tools on real files in a fresh home folder for each test. The
 * cases cover which paths are refused, how a turned photo is read, and what edits and writes must
 * leave as it was: bytes, mode, links and the folder's list of names. They need a system with
 * mkfifo and /proc.
 */
import { execFileSync } from "node:child_process";
import { chmod, lstat, mkdir, readdir, readFile, rm, stat, symlink, truncate, writeFile } from "node:fs/promises";
import { join, relative } from "node:path";
import type { ToolDefinition } from "@earendil-works/pi-coding-agent";
import { PhotonImage } from "@silvia-odwyer/photon-node";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createFileTools } from "./file-tools.ts";
import { temporaryHome } from "./sessions/test-agent.ts";

let home: string;
let tools: ToolDefinition[];
beforeEach(async () => {
  home = await temporaryHome();
  tools = await createFileTools(home, join(home, ".config/own"));
});
afterEach(() => rm(home, { recursive: true, force: true }));

async function use(name: string, args: object): Promise<string> {
  const tool = tools.find((one) => one.name === name);
  // The tools get a context with nothing but the folder, hence the cast.
  const result = await tool?.execute("1", args, undefined, undefined, { cwd: home } as never);
  // As JSON, text and picture parts can be searched in the same way.
  return JSON.stringify(result?.content);
}
const edit = (path: string, oldText: string, newText: string) => use("edit", { path, edits: [{ oldText, newText }] });

test("the program's own data are read in no disguise, everything else is", async () => {
  await writeFile(join(home, "note.txt"), "A note");
  expect(await use("read", { path: "note.txt" })).toContain("A note");

  const own = join(home, ".config/own");
  await mkdir(join(own, "store"), { recursive: true });
  await writeFile(join(own, "store/keys"), "a key");
  await symlink(join(own, "store"), join(home, "film"));
  // This link leads through the other one, so the check has to follow a chain to its end.
  await symlink("film/keys", join(home, "notes"));
  // The same file by its full path, a relative one, a detour, a linked folder, a link to a link
  // and the root that the process sees. Comparing the path as text would miss some of these.
  for (const path of [
    join(own, "store/keys"),
    relative(home, join(own, "store/keys")),
    ".config/../.config/own/store/keys",
    "film/keys",
    "notes",
    `/proc/self/root${own}/store/keys`,
  ]) {
    await expect(use("read", { path }), path).rejects.toThrow("不允许访问该路径");
    await expect(edit(path, "a key", "b"), path).rejects.toThrow("不允许访问该路径");
  }
  expect(await use("read", { path: "note.txt" })).toContain("A note");
});

test("a photo is read as its camera was held", async () => {
  const jpeg = new PhotonImage(new Uint8Array(64 * 32 * 4).fill(255), 64, 32).get_bytes_jpeg(90);
  // Goes in right behind the two bytes that open a JPEG. The picture is 64 by 32 as stored and
  // must come back as 32 by 64.
  const note = Buffer.from("ffe10022457869660000" + "4d4d002a0000000800010112000300000001000600000000" + "0000", "hex");
  await writeFile(join(home, "photo.jpg"), Buffer.concat([jpeg.subarray(0, 2), note, jpeg.subarray(2)]));
  const [, data = ""] = /"data":"([^"]+)"/.exec(await use("read", { path: "photo.jpg" })) ?? [];
  const seen = PhotonImage.new_from_byteslice(Buffer.from(data, "base64"));
  expect([seen.get_width(), seen.get_height()]).toEqual([32, 64]);
});

test("what never ends, or is too much, is refused with a word on how else", async () => {
  execFileSync("mkfifo", [join(home, "pipe")]);
  await writeFile(join(home, "large"), "");
  // One byte more than the limit, reached by lengthening an empty file instead of writing 50 MB.
  await truncate(join(home, "large"), 50 * 2 ** 20 + 1);
  for (const path of ["pipe", "large", "/dev/zero", home]) {
    await expect(use("read", { path }), path).rejects.toThrow("请用 bash");
    await expect(edit(path, "a", "b"), path).rejects.toThrow("请用 bash");
  }
});

test("an edit changes what it names, and nothing else of the file", async () => {
  const path = join(home, "run.sh");
  // The byte order mark, the CRLF line ends and the missing last line end are all things an edit
  // could lose.
  await writeFile(path, "\uFEFFone\r\ntwo\r\nthree");
  await chmod(path, 0o751);
  await symlink("run.sh", join(home, "link"));
  await edit("link", "two", "2");
  expect(await readFile(path, "utf8")).toBe("\uFEFFone\r\n2\r\nthree");
  expect((await stat(path)).mode & 0o777).toBe(0o751);
  // The edit went in by the link, so replacing the link itself with a file would show here.
  expect((await lstat(join(home, "link"))).isSymbolicLink()).toBe(true);

  // Not valid UTF-8, so the edit must refuse and leave every byte in place.
  const chinese = Buffer.from([0x61, 0xd6, 0xd0, 0xce, 0xc4]);
  await writeFile(path, chinese);
  await expect(edit("run.sh", "a", "b")).rejects.toThrow("UTF-8");
  expect(await readFile(path)).toEqual(chinese);
  // No staged file may stay behind, neither after the edit nor after the refusal.
  expect((await readdir(home)).toSorted()).toEqual(["link", "run.sh"]);
});

test("a file is written where a link leads, also when it isn't there yet", async () => {
  await mkdir(join(home, "far"));
  await symlink("far/new.txt", join(home, "link"));
  // The link leads to a file that doesn't exist yet, so this write creates it; the next one
  // replaces it by the same way.
  await use("write", { path: "link", content: "one" });
  await use("write", { path: "link", content: "two" });
  expect(await readFile(join(home, "far/new.txt"), "utf8")).toBe("two");
  // 80 letters of three bytes each and the ending make 244 bytes. Common file systems stop at 255,
  // so a staged file whose name adds much to this one would fail.
  const long = `${"长".repeat(80)}.txt`;
  await use("write", { path: long, content: "three" });
  expect((await readdir(home)).toSorted()).toEqual(["far", "link", long]);
});
