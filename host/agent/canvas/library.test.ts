import { mkdir, rm, writeFile } from "node:fs/promises";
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

let cancelled = 0;
/** Never ends by itself. */
function endless(headers: Record<string, string> = {}): Response {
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
  if (pathname === "/huge") return endless({ "Content-Length": `${600 * 2 ** 20}` });
  if (pathname === "/endless") return endless();
  if (pathname === "/sign-in.jpg") return new Response("<p>", { headers: { "Content-Type": "text/html" } });
  if (pathname === "/refused.jpg") return Response.json({ error: "expired" });
  return new Response("picture", { headers: { "Content-Type": "image/jpeg; charset=x" } });
};
const address = "https://pictures.example";

test("texts, pictures and films come into the library from wherever they are, up to their limits", async () => {
  const store = createLibraryAssetStore({ root: join(home, "library") });
  const library = createAgentLibrary(store, web, join(home, "own-data"));
  const add = async (asset: Partial<NewLibraryAsset>) => {
    const id = await library.add({ kind: "image", title: "T", ...asset });
    const { assets } = await store.list();
    const found = assets.find(({ assetId }) => assetId === id);
    return [found?.originalName, found?.mimeType, found?.bytes, found?.source].join(" ");
  };
  const text = (bytes: number) => ({ kind: "text" as const, content: "a".repeat(bytes) });
  expect(await add(text(1_048_576))).toBe("T.md text/markdown 1048576 Agent");
  await expect(add(text(1_048_577))).rejects.toThrow("文本素材超过 1MB 上限");
  await expect(add({ kind: "text", content: " " })).rejects.toThrow("content 为空");
  await expect(add({ videoUrl: address })).rejects.toThrow("imageUrl 为空");

  expect(await add({ imageUrl: `${address}/photo.JPEG?size=1` })).toBe("T.jpeg image/jpeg 7 Agent");
  expect(await add({ imageUrl: `${address}/photo`, source: "Web" })).toBe("T.jpg image/jpeg 7 Web");
  expect(await add({ imageUrl: "data:,a%20b" })).toBe("T.bin application/octet-stream 3 Agent");
  await expect(add({ imageUrl: "data:text/plain;charset=utf-8,a" })).rejects.toThrow("无法解析 dataURL");
  await expect(add({ imageUrl: `${address}/gone` })).rejects.toThrow("下载失败：HTTP 404");
  await expect(add({ imageUrl: "file:///etc/hosts" })).rejects.toThrow("下载失败：只支持 http(s) 地址");
  const path = join(home, "own.png");
  await writeFile(path, "pixels");
  expect(await add({ imageUrl: path })).toBe("own.png image/png 6 Agent");
  await mkdir(join(home, "own-data"));
  await writeFile(join(home, "own-data/keys"), "a key");
  await expect(add({ imageUrl: join(home, "own-data/keys") })).rejects.toThrow("不允许访问该路径");

  const { assets } = await store.list();
  const notes = join(home, "notes.md");
  await writeFile(notes, "words");
  for (const imageUrl of [`${address}/sign-in.jpg`, `${address}/refused.jpg`, "data:text/plain,a", notes]) {
    await expect(add({ imageUrl })).rejects.toThrow("内容是 text，不是 image，未保存");
  }
  await expect(add({ kind: "video", videoUrl: `${address}/photo` })).rejects.toThrow("内容是 image，不是 video");
  expect((await store.list()).assets).toEqual(assets);

  await expect(add({ imageUrl: `${address}/huge` })).rejects.toThrow("素材超过 500MB 大小上限");
  await expect(add({ imageUrl: `${address}/endless` })).rejects.toThrow("素材超过 500MB 大小上限");
  expect(cancelled).toBe(2);

  await store.write({ name: "a.mp3", mimeType: "audio/mpeg", title: "Song", bytes: new Uint8Array(1) });
  await store.write({ name: "b.txt", mimeType: "text/plain", title: "B", tags: ["Sea"], bytes: new Uint8Array(1) });
  const titles = async (filter: object) => (await library.list(filter)).assets.map(({ title }) => title);
  expect(await titles({ pageSize: 500 })).not.toContain("Song");
  expect(await titles({ keyword: " sEA " })).toEqual(["B"]);
  expect(await library.list({ kind: "text", page: 9, pageSize: 0 })).toEqual({ assets: [], total: 2 });
  await store.close();
});
