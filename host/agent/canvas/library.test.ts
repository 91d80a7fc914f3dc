/*
 * Runs the agent's library against a real store on disk and a fetch that answers from memory. The
 * long first test fills one store step by step, and its listings at the end count on what the
 * earlier steps added. The two tables instead give each row a store of its own through addTo, so
 * that a refusal can be shown to leave nothing behind. The files lie in one temporary home, which
 * is removed at the end.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createLibraryAssetStore } from "../../assets/library-store.ts";
import { temporaryHome } from "../sessions/test-agent.ts";
import { createAgentLibrary, type NewLibraryAsset } from "./library.ts";

let home: string;
beforeAll(async () => {
  home = await temporaryHome();
});
afterAll(() => rm(home, { recursive: true, force: true }));

/**
 * Counts the endless bodies that were given up by their reader.
 */
let cancelled = 0;
/** Never ends by itself. */
function endless(headers: Record<string, string> = {}): Response {
  // One block of 16 MiB is handed out again and again: 31 of them make 496 MiB, and the 32nd goes
  // past the limit of 500.
  const block = new Uint8Array(2 ** 24);
  const body = new ReadableStream<Uint8Array>({
    pull: (controller) => controller.enqueue(block),
    cancel() {
      cancelled += 1;
    },
  });
  return new Response(body, { headers });
}
const web: typeof fetch = async (address) => {
  const { pathname } = new URL(String(address));
  if (pathname === "/gone") return new Response("", { status: 404 });
  // Tells a length of 600 MiB, so it can be refused before its body is read.
  if (pathname === "/huge") return endless({ "Content-Length": `${600 * 2 ** 20}` });
  if (pathname === "/endless") return endless();
  // The parameter after the semicolon has to be cut off before the type is of use.
  return new Response("picture", { headers: { "Content-Type": "image/jpeg; charset=x" } });
};
const address = "https://pictures.example";

test("texts, pictures and films come into the library from wherever they are, up to their limits", async () => {
  const store = createLibraryAssetStore({ root: join(home, "library") });
  const library = createAgentLibrary(store, web, join(home, "own-data"));
  const add = async (asset: Partial<NewLibraryAsset>) => {
    const added = await library.add({ kind: "image", title: "T", ...asset });
    return [added.originalName, added.mimeType, added.bytes, added.source].join(" ");
  };
  // Each "a" is one byte in UTF-8, so the count of letters is the count of bytes.
  const text = (bytes: number) => ({ kind: "text" as const, content: "a".repeat(bytes) });
  expect(await add(text(1_048_576))).toBe("T.md text/markdown 1048576 Agent");
  // 1,048,576 is 2 to the power of 20 and still fits; one byte more doesn't.
  await expect(add(text(1_048_577))).rejects.toThrow("文本素材超过 1MB 上限");
  await expect(add({ kind: "text", content: " " })).rejects.toThrow("content 为空");
  // The kind is image here, so a videoUrl isn't looked at.
  await expect(add({ videoUrl: address })).rejects.toThrow("imageUrl 为空");

  // The ending comes from the path without its query, in small letters. The next address has none,
  // so the type supplies jpg.
  expect(await add({ imageUrl: `${address}/photo.JPEG?size=1` })).toBe("T.jpeg image/jpeg 7 Agent");
  expect(await add({ imageUrl: `${address}/photo`, source: "Web" })).toBe("T.jpg image/jpeg 7 Web");
  // Percent signs are decoded, which leaves the three bytes of "a b".
  expect(await add({ imageUrl: "data:,a%20b" })).toBe("T.bin application/octet-stream 3 Agent");
  await expect(add({ imageUrl: "data:text/plain;charset=utf-8,a" })).rejects.toThrow("无法解析 dataURL");
  await expect(add({ imageUrl: `${address}/gone` })).rejects.toThrow("下载失败：HTTP 404");
  // A file address is neither a path nor a data address, so it ends up at the download, which
  // takes web addresses.
  await expect(add({ imageUrl: "file:///etc/hosts" })).rejects.toThrow("下载失败：只支持 http(s) 地址");
  const path = join(home, "own.png");
  await writeFile(path, "pixels");
  // An imported file keeps its own name, where a download is named after the title.
  expect(await add({ imageUrl: path })).toBe("own.png image/png 6 Agent");
  await mkdir(join(home, "own-data"));
  await writeFile(join(home, "own-data/keys"), "a key");
  await expect(add({ imageUrl: join(home, "own-data/keys") })).rejects.toThrow("不允许访问该路径");

  await expect(add({ imageUrl: `${address}/huge` })).rejects.toThrow("素材超过 500MB 大小上限");
  await expect(add({ imageUrl: `${address}/endless` })).rejects.toThrow("素材超过 500MB 大小上限");
  // One body was cancelled for its announced length, the other when the bytes counted went over
  // the limit.
  expect(cancelled).toBe(2);

  // Written straight to the store, since the agent's add has no kind for sound.
  await store.write({ name: "a.mp3", mimeType: "audio/mpeg", title: "Song", bytes: new Uint8Array(1) });
  await store.write({ name: "b.txt", mimeType: "text/plain", title: "B", tags: ["Sea"], bytes: new Uint8Array(1) });
  const titles = async (filter: object) => (await library.list(filter)).assets.map(({ title }) => title);
  expect(await titles({ pageSize: 500 })).not.toContain("Song");
  expect(await titles({ keyword: " sEA " })).toEqual(["B"]);
  // A page size of 0 becomes 20, so page 9 starts at 160 and is empty. The total still counts both
  // texts: the one of 1 MiB and b.txt.
  expect(await library.list({ kind: "text", page: 9, pageSize: 0 })).toEqual({ assets: [], total: 2 });
  await store.close();
});

/**
 * Each character stands for one byte, so these strings must be written as latin1: in UTF-8 \x89
 * would become two bytes.
 */
const PNG = "\x89PNG\r\n";
const MP4 = "\0\0\0 ftypisom";
const SVG = '<?xml version="1.0"?>\n<!-- drawn -->\n<svg xmlns="http://www.w3.org/2000/svg"/>';
const HTML = "\n<!DOCTYPE html><title>Sign in</title>";

// The outcome is a piece of the result or of the message. Content can overrule the told type, as
// for a PNG told to be an octet stream. The last row shows the reverse: the bytes of a film told
// to be audio/mp4 count as audio.
test.each<[wanted: "image" | "video", name: string, told: string, content: string, outcome: string]>([
  ["image", "a.png", "image/png", PNG, "image image/png"],
  ["image", "a.svg", "image/svg+xml", SVG, "image image/svg+xml"],
  ["image", "a.svg", "text/plain", SVG, "image image/svg+xml"],
  ["image", "a.bmp", "image/bmp", "BM", "image image/bmp"],
  ["image", "a", "application/octet-stream", PNG, "image image/png"],
  ["image", "a.txt", "", PNG, "image image/png"],
  ["video", "a", "binary/octet-stream", MP4, "video video/mp4"],
  ["video", "a.mov", "", "moov", "video application/octet-stream"],
  ["image", "a", "", "?", "other application/octet-stream"],
  ["image", "a.jpg", "text/html", "<p>", "内容是 text，不是 image"],
  ["image", "a.jpg", "image/jpeg", HTML, "内容是 text，不是 image"],
  ["image", "a.jpg", "application/problem+json", "{}", "内容是 text，不是 image"],
  ["video", "a.mp4", "text/plain", "Not found", "内容是 text，不是 video"],
  ["video", "a.gif", "image/gif", "GIF89a", "内容是 image，不是 video，未保存。请改用 kind=image"],
  ["image", "a.png", "application/octet-stream", MP4, "内容是 video，不是 image，未保存。请改用 kind=video"],
  ["video", "a.m4a", "audio/mp4", MP4, "内容是 audio，不是 video，未保存。素材库只保存"],
])("asked for as %s, %s that is told to be %s: %j", async (kind, name, told, content, outcome) => {
  const bytes = Buffer.from(content, "latin1");
  const send = async () => new Response(bytes, { headers: told ? { "Content-Type": told } : {} });
  expect(await addTo(kind, `${address}/${name}`, send)).toContain(outcome);
});

// A file has no told type. Where its content says nothing, as in scan.png, the ending of its name
// decides.
test.each<[name: string, content: string, outcome: string]>([
  ["logo.svg", SVG, "image image/svg+xml"],
  ["download", PNG, "image image/png"],
  ["scan.png", "?", "image image/png"],
  ["notes.md", "words", "内容是 text"],
  ["page.html", HTML, "内容是 text"],
  ["film.png", MP4, "内容是 video"],
])("the file %s is taken for what it holds: %j", async (name, content, outcome) => {
  const path = join(home, name);
  await writeFile(path, content, "latin1");
  expect(await addTo("image", path)).toContain(outcome);
});

/** What became of the file in a library of its own, which holds nothing that was refused. */
async function addTo(kind: "image" | "video", url: string, send = web): Promise<string> {
  // A new folder for each call, or the count below would include files of earlier rows.
  const store = createLibraryAssetStore({ root: await mkdtemp(join(home, "library-")) });
  const library = createAgentLibrary(store, send, join(home, "own-data"));
  // Both fields get the address, and the kind picks one. A refusal becomes its message, so that
  // the tables can compare it like a success.
  const outcome = await library.add({ kind, title: "T", imageUrl: url, videoUrl: url }).then(
    (added) => `${added.kind} ${added.mimeType}`,
    (failure) => String(failure.message),
  );
  // Messages about a wrong kind start with these two characters. The store itself is asked,
  // because the agent's list would hide a file of kind other.
  expect((await store.list()).assets).toHaveLength(outcome.startsWith("内容") ? 0 : 1);
  await store.close();
  return outcome;
}
