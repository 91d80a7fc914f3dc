/*
 * Runs the WebDAV client in a browser against a server that the test commands start. The first
 * test uploads a file, checks it on the way back and then replaces a manifest with older and newer
 * read states; the second looks at the messages of failed calls. Both use the same server, which
 * is stopped after the last test.
 */
import { afterAll, expect, test } from "vitest";
import { type BrowserCommands, commands } from "vitest/browser";
import { openWebdav } from "./open.ts";

const { startWebdav, stopWebdav } = commands as BrowserCommands & {
  startWebdav(): Promise<{ url: string; username: string; password: string }>;
  stopWebdav(url: string): Promise<void>;
};

const server = await startWebdav();
afterAll(() => stopWebdav(server.url));
const config = { ...server, directory: "site", lastSyncedAt: "" };

test("the web site reaches a server that lets it in by itself", async () => {
  const client = openWebdav(config);
  const film = new Uint8Array(3_000_000).map((_, index) => index % 251);
  await client.test();
  expect(await client.put("films/a", { kind: "page", blob: new Blob([film]) }, "video/mp4")).toEqual({
    bytes: film.length,
  });
  const sha256 = Array.from(new Uint8Array(await crypto.subtle.digest("SHA-256", film)), (byte) =>
    byte.toString(16).padStart(2, "0"),
  ).join("");
  const expected = { bytes: film.length, sha256 };
  const page = { kind: "page" } as const;
  expect(await client.get("films/a", page, expected)).toMatchObject({ state: "done", content: { size: film.length } });
  // The first bytes that arrive already exceed the expected length of 1, or the next ones do, so
  // the download is cancelled before a hash is made.
  expect(await client.get("films/a", page, { ...expected, bytes: 1 })).toEqual({ state: "damaged" });
  expect(await client.get("films/a", page, { ...expected, sha256: "0" })).toEqual({ state: "damaged" });
  expect(await client.get("films/b", page)).toEqual({ state: "missing" });

  const write = (text: string, state: Parameters<typeof client.replace>[3]) =>
    client.replace("manifest.json", new Blob([text]), "application/json", state);
  const nothing = await client.read("manifest.json");
  expect(await write("first", nothing.state)).toBe(true);
  // nothing.state still says there was no file, but the server now has one, so replace gives up
  // without writing.
  expect(await write("second", nothing.state)).toBe(false);
  const first = await client.read("manifest.json");
  expect(await write("third", first.state)).toBe(true);
  expect(await (await client.read("manifest.json")).content?.text(), "not from the browser's memory").toBe("third");
});

test("a failure is said in the user's language", async () => {
  const wrong = { ...config, password: "wrong" };
  await expect(openWebdav(wrong).test()).rejects.toThrow("WebDAV 认证失败，请检查用户名、密码或应用密码");
  const blob = new Blob(["x"]);
  // Without a directory, a path of one segment needs no folder, so the upload itself is the first
  // request to fail.
  const closed = openWebdav({ ...config, url: "http://127.0.0.1:1", directory: "" });
  await expect(closed.put("a", { kind: "page", blob }, "")).rejects.toThrow("无法连接 WebDAV");
});
