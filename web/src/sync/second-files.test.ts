/*
 * Checks how a file that differs on both sides gets a second name, and that records of the other
 * side are pointed to it while those with unchanged files are left alone.
 */
import { expect, test } from "vitest";
import { nameBeside, secondFiles } from "./second-files.ts";
import type { WebdavFileEntry } from "./webdav/manifest.ts";

test("a second file is named after the first, and never gets longer names", () => {
  // Only a mark right before the last extension is replaced, so the one before ".tar" stays. A
  // leading dot or a dot in a folder's name begins no extension.
  const names = [
    ["assets/a b.png", "assets/a b--12345678.png"],
    ["assets/a--abcd_-12.tar.gz", "assets/a--abcd_-12.tar--12345678.gz"],
    ["assets/a--abcd_-12.png", "assets/a--12345678.png"],
    ["assets/.hidden", "assets/.hidden--12345678"],
    ["v1.0/film", "v1.0/film--12345678"],
  ];
  for (const [path = "", beside] of names) expect(nameBeside(path, "1234567890")).toBe(beside);
});

test("of a file that was changed on both sides both stay, under names that every machine finds", () => {
  const facts = { projectId: "p", relativePath: "assets/a.png", revision: 1, mimeType: "image/png", bytes: 1 };
  const entryOf = (assetId: string, sha256: string): WebdavFileEntry => {
    const storageKey = `project:p:${assetId}`;
    return { ...facts, storageKey, assetId, sha256, path: `canvas/files/${assetId}` };
  };
  const hashes: Record<string, string> = { changed: "mine", same: "theirs" };
  // For "missing" this gives `undefined`: a file that isn't here can't conflict, and only
  // "changed" gets a second.
  const here = { sha256Of: ({ assetId }: { assetId: string }) => hashes[assetId] };
  const there = ["changed", "same", "missing"].map((id) => entryOf(id, "theirs"));
  const [{ entries, place }, again] = [secondFiles(there, here), secondFiles(there, here)];
  expect(entries).toEqual(again.entries);
  // The path on the server stays, as the bytes still lie there under the first name.
  expect(entries).toMatchObject([{ path: "canvas/files/changed", sha256: "theirs" }]);
  const [second] = entries;
  const recordOf = (assetId: string) => ({
    assetRef: { backend: "project-file", projectId: "p", assetId, relativePath: "assets/a.png", revision: 1 },
  });
  expect(place(recordOf("changed")).assetRef).toMatchObject({
    assetId: second?.assetId,
    relativePath: second?.relativePath,
  });
  const same = recordOf("same");
  // `toBe`, since a record without renamed files has to come back as the same object.
  expect(place(same)).toBe(same);
});
