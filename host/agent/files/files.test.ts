/*
 * Drives the agent's file service over real files in temporary folders, mostly through the
 * channels that a page would use. Before each test the setup builds a fresh service on a fake
 * shell. `ask` passes the argument checks into the registry of one session, while `files` reaches
 * that same registry for what has no channel, such as `find`. The picture tests call `viewPicture`
 * alone and judge by size, format and decoded pixels.
 */
import { mkdir, readFile, rm, stat, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { PhotonImage } from "@silvia-odwyer/photon-node";
import { beforeEach, expect, test } from "vitest";
import type { AgentFileDescriptor, AgentFileReply, AgentFolderReply } from "#lib/desktop/agent.ts";
import { makePicture } from "../../../tests/stand-ins/media.ts";
import { createHostContext } from "../../context.ts";
import { createFakeShell } from "../../shell/fake.ts";
import { temporaryHome } from "../sessions/test-agent.ts";
import type { SessionRuntimeState } from "../types.ts";
import { viewPicture } from "./pictures.ts";
import { type AgentFiles, startAgentFiles } from "./start.ts";

/**
 * Registries are kept by this object's identity, so `ask` and `files.of(STATE)` meet in the same
 * one and share handles.
 */
const STATE = { sessionId: "s" } as SessionRuntimeState;
let home: string;
let outside: string;
let files: AgentFiles;
let ask: <T>(channel: string, ...args: unknown[]) => Promise<T>;

beforeEach(async () => {
  [home, outside] = await Promise.all([temporaryHome(), temporaryHome()]);
  const shell = createFakeShell({ userDataDir: join(home, ".own-data") });
  const host = createHostContext(shell, { env: {}, platform: "linux" }, home);
  const session = (id: string) => {
    if (id !== "s") throw new Error("no session");
    return STATE;
  };
  ({ files } = await startAgentFiles(host, session));
  host.windows.createWindow();
  ask = async (channel, ...args) => shell.windows[0]?.page.invoke(`agent:${channel}`, "s", ...args) as never;
});

const given = (name: string, more: object = {}) => ({ name, mimeType: "", size: 1, ...more });
const register = (...list: object[]) => ask<AgentFileDescriptor[]>("register-files", list);
const read = (file: AgentFileDescriptor | undefined) => ask<AgentFileReply>("read-file", file?.handle ?? "");

test("each listing gives handles of its own, and all of them can be read", async () => {
  await mkdir(join(home, "film/cuts"), { recursive: true });
  // Each file holds its own path as text, which gives the sizes below: `a.PNG` is 5 bytes,
  // `cuts/b.gltf` 11. The agent has no kind for `c.zip`, so listings leave it out.
  await Promise.all(["a.PNG", "cuts/b.gltf", "c.zip"].map((name) => writeFile(join(home, "film", name), name)));
  const list = async (recursive: boolean) => {
    const reply = await ask<AgentFolderReply>("list-folder", join(home, "film"), recursive);
    return reply.ok ? reply.files.toSorted((a, b) => a.name.localeCompare(b.name)) : [];
  };
  const [first, second] = [await list(true), await list(false)];
  expect(first.map(({ name, mimeType, size }) => [name, mimeType, size])).toEqual([
    ["a.PNG", "image/png", 5],
    ["b.gltf", "model/gltf+json", 11],
  ]);
  expect(second).toHaveLength(1);
  for (const file of [...first, ...second]) {
    const content = Buffer.from(file.name === "a.PNG" ? "a.PNG" : "cuts/b.gltf").toString("base64");
    expect(await read(file)).toEqual({
      ok: true,
      file: { ...file, dataUrl: `data:${file.mimeType};base64,${content}` },
    });
  }
  // The signal is looked at when a batch of names arrives, and the walk yields at least one batch,
  // even an empty one. The channel passes no signal, so the registry is called directly.
  expect(await files.of(STATE).listFolder(home, true, AbortSignal.abort())).toMatchObject({ ok: false });
});

test("nothing outside the user's folder is read, nor of the program's own data, also when a path leads there later", async () => {
  await writeFile(join(outside, "secret.txt"), "secret");
  await symlink(join(outside, "secret.txt"), join(home, "link.txt"));
  await expect(register(given("link.txt", { sourcePath: join(home, "link.txt") }))).rejects.toThrow("不允许访问该路径");
  await expect(register(given("a.txt", { sourcePath: "a.txt" }))).rejects.toThrow("只允许读取绝对路径");
  // Own data is recognised by device and inode, so the folder must exist to be refused, though it
  // lies within the home folder.
  await mkdir(join(home, ".own-data"));
  for (const folder of [outside, join(home, ".own-data")]) {
    expect(await ask("list-folder", folder, true)).toEqual({ ok: false, error: "不允许访问该路径" });
  }

  const sourcePath = join(home, "note.txt");
  await writeFile(sourcePath, "A note");
  // The size told by the page gives way to the one on disk: 999 becomes the 6 bytes of `A note`.
  const [note] = await register(given("note.txt", { sourcePath, size: 999 }));
  expect(note?.size).toBe(6);
  await rm(sourcePath);
  // The handle stays, but its path is now a link. The path is resolved again at each reading, and
  // that is what refuses it.
  await symlink(join(outside, "secret.txt"), sourcePath);
  expect(await read(note)).toEqual({ ok: false, error: "不允许访问该路径" });
  await rm(sourcePath);
  await mkdir(sourcePath);
  for (const reply of [read(note), files.of(STATE).find(note?.handle ?? "")]) {
    expect(await reply).toEqual({ ok: false, error: "路径不是文件" });
  }
});

test("what the agent can't use is refused, and a handle that nobody gave is unknown", async () => {
  await expect(register(given("a.txt"), given("b.zip"))).rejects.toThrow("不支持的附件类型：b.zip");
  await expect(register({ name: "a.txt" })).rejects.toThrow("非法附件输入");
  // The first has neither content nor path: it can be registered, and fails when read. The second
  // has no extension and gets its kind from the MIME type; `read` hands its data URL back
  // unparsed.
  const [empty, text] = await register(given("a.png"), given("a", { mimeType: "text/x", dataUrl: "data:,a" }));
  expect(await read(empty)).toEqual({ ok: false, error: "附件内容不可读取" });
  expect(await read(text)).toMatchObject({ ok: true, file: { kind: "text", dataUrl: "data:,a" } });
  expect(await ask("read-file", "other")).toEqual({ ok: false, error: "附件句柄不存在或已过期" });
  const view = (file?: AgentFileDescriptor) => files.of(STATE).viewPicture(file?.handle ?? "");
  expect(await view(text)).toEqual({ error: "不支持的附件类型：text（仅 image 支持视觉预览）" });
  const [spoilt] = await register(given("a.png", { dataUrl: "data:image/png;base64,AAAA" }));
  expect(await view(spoilt)).toEqual({ error: "图片解码失败" });
});

/** With the note of how the camera was held. */
function photo(jpeg: Uint8Array, orientation: number): Buffer {
  const note = Buffer.from("ffe1002245786966000049492a0008000000010012010300010000000000000000000000", "hex");
  note[28] = orientation;
  return Buffer.concat([jpeg.subarray(0, 2), note, jpeg.subarray(2)]);
}

test("a picture is made small enough to be looked at, and stays as it is when that gains nothing", async () => {
  const large = makePicture("a wide sea", 4096, 1024);
  const view = await viewPicture(large);
  // The longest edge sets the scale: 2048 / 4096 = 0.5, so 1024 becomes 512.
  expect(view).toMatchObject({ mimeType: "image/jpeg", width: 2048, height: 512, transformed: true });
  expect(view.bytes.length).toBeLessThan(512_000);
  // Nothing is left to scale and packing again saves no bytes, so the same bytes come back. The
  // turned photo below is packed anew whatever its size, with width and height exchanged.
  expect(await viewPicture(view.bytes)).toEqual({ ...view, bytes: new Uint8Array(view.bytes), transformed: false });
  expect(await viewPicture(photo(view.bytes, 6))).toMatchObject({ width: 512, height: 2048, transformed: true });
  const original = await viewPicture(large, "original");
  expect(original).toMatchObject({ mimeType: "image/png", width: 4096, transformed: false });
  expect(Buffer.from(original.bytes).equals(large)).toBe(true);
});

/** Four pixels of a colour each, 64 times as large. */
function corners(colours: number[][]): PhotonImage {
  const pixels = new Uint8Array(128 * 64 * 4);
  // `at % 128` is the column: columns 0 to 63 take the first colour, 64 to 127 the second, in each
  // row.
  for (let at = 0; at < 128 * 64; at += 1) pixels.set(colours[at % 128 < 64 ? 0 : 1] ?? [], at * 4);
  return new PhotonImage(pixels, 128, 64);
}
const colourAt = (jpeg: Uint8Array, x: number, y: number) => {
  const picture = PhotonImage.new_from_byteslice(jpeg);
  const at = (y * picture.get_width() + x) * 4;
  // Steps of 51 take up the small losses of JPEG: 250 / 51 = 4.9 counts as 5, 20 / 51 = 0.4 as 0.
  return [...picture.get_raw_pixels().slice(at, at + 3)].map((value) => Math.round(value / 51));
};

// Orientation, width once upright, then the colours near the top left and the bottom right. With
// 6, the pixel at 4, 4 comes from 4, 59 of the stored picture, in its red left half.
test.each([
  [1, 128, [5, 0, 0], [0, 0, 5]],
  [3, 128, [0, 0, 5], [5, 0, 0]],
  [6, 64, [5, 0, 0], [0, 0, 5]],
  [8, 64, [0, 0, 5], [5, 0, 0]],
])("a photo is shown as the camera was held: %i", async (orientation, width, first, last) => {
  const jpeg = corners([
    [255, 0, 0, 255],
    [0, 0, 255, 255],
  ]).get_bytes_jpeg(100);
  const { bytes, ...view } = await viewPicture(photo(jpeg, orientation));
  expect(view).toMatchObject({ width, height: 192 - width, transformed: true });
  expect([colourAt(bytes, 4, 4), colourAt(bytes, width - 4, 192 - width - 4)]).toEqual([first, last]);
});

test.each([
  ["black", 0, 5],
  ["white", 5, 0],
])("%s writing on nothing stays readable", async (_, writing, ground) => {
  const ink = writing * 51;
  // Alpha 0 leaves nothing of the right half's own colour: it shows the ground, 255 behind black
  // ink and 0 behind white.
  const png = corners([
    [ink, ink, ink, 255],
    [0, 0, 0, 0],
  ]).get_bytes();
  // Without these extra bytes the PNG could be no larger than its JPEG, and the view would give it
  // back unchanged, still transparent.
  const large = Buffer.concat([png, Buffer.alloc(20_000)]);
  const { bytes } = await viewPicture(large);
  expect([colourAt(bytes, 4, 4), colourAt(bytes, 120, 4)]).toEqual([Array(3).fill(writing), Array(3).fill(ground)]);
});

test("a picture that was made for the agent is kept for the user alone", async () => {
  const picture = makePicture("a hill", 64, 64);
  const file = await files.savePicture(STATE, picture);
  const { sourcePath = "" } = file;
  expect(sourcePath).toBe(join(home, ".lumavane/generated_images", file.name));
  expect((await readFile(sourcePath)).equals(picture)).toBe(true);
  expect((await stat(sourcePath)).mode & 0o777).toBe(0o600);
  expect(await read(file)).toMatchObject({ ok: true, file: { kind: "image", mimeType: "image/png" } });
  // Decoding comes before writing, so bytes that are no picture leave no file.
  await expect(files.savePicture(STATE, Buffer.from("<html>"))).rejects.toThrow("chatgpt_image_invalid_response");
});
