/*
 * Checks the helpers of the media sync without a server or a page: reading the entries of a
 * manifest, naming files that go out, and working through a list with a limit. The last test holds
 * every promise in its own hands, so that it decides when each piece of work ends.
 */
import { expect, test } from "vitest";
import { eachAtOnce } from "./each-at-once.ts";
import { describeFile, readFileEntries } from "./file-entries.ts";

/**
 * A valid entry for the domain "canvas"; the cases below spoil one or more of its fields.
 */
const entry = { storageKey: "image:a", path: "canvas/files/image_a.png", mimeType: "image/png", bytes: 3 };

test("of a manifest's files those are used that lie in their domain's folder, field by field", () => {
  const hash = "Ab".repeat(32);
  const source = { type: "generated", canvasId: 5, role: "other", version: 1.5, nodeId: "n", note: { own: true } };
  const known = readFileEntries(
    [
      entry,
      { ...entry, mimeType: 5, sha256: hash, source, kind: "virus", revision: "1", isLost: "yes", more: 1 },
      { ...entry, sha256: "short", source: { type: "other" }, isLost: true },
    ],
    "canvas",
  );
  // toEqual treats a field that is undefined like one that is absent, so either way of dropping a
  // bad field passes.
  expect(known).toEqual([
    entry,
    {
      ...entry,
      mimeType: "application/octet-stream",
      sha256: hash.toLowerCase(),
      source: { type: "generated", nodeId: "n", note: { own: true } },
    },
    { ...entry, isLost: true },
  ]);

  const paths = ["canvas/manifest.json", "canvas/files", "canvas/files/", "canvas/files/../manifest.json"];
  // The third begins in the right folder and climbs out of it with backslashes.
  const strange = ["/canvas/files/a", "assets/files/a", "canvas/files/a\\..\\..\\b", "canvas/files//a", "", 5];
  const damaged = [null, "x", { ...entry, bytes: -1 }, { ...entry, bytes: "3" }, { ...entry, storageKey: "" }];
  const wrong = [...paths, ...strange].map((path) => ({ ...entry, path }));
  expect(readFileEntries([...wrong, ...damaged], "canvas")).toEqual([]);
});

test("a medium of the page keeps the name that it has on the server, else it gets one from its key and type", () => {
  const here = { bytes: 5, mimeType: "video/mp4" };
  const named = (key: string, mimeType: string) => describeFile("canvas", { key }, { ...here, mimeType }).path;
  // With no type of its own the medium takes type and path from the known entry; only the size is
  // new.
  expect(describeFile("canvas", { key: "image:a" }, { bytes: 5, mimeType: "" }, entry)).toEqual({ ...entry, bytes: 5 });
  expect(named("video:b", "video/mp4")).toBe("canvas/files/video_b.mp4");
  expect(named("audio:c", "audio/mpeg")).toBe("canvas/files/audio_c.mp3");
  expect(named("image:d", "")).toBe("canvas/files/image_d.png");
  expect(named("glb:e", "model/gltf-binary")).toBe("canvas/files/glb_e.bin");
});

test("three work at a time; after a failure nobody begins, and it is told when all have ended", async () => {
  const begun: number[] = [];
  const ends: { resolve(): void; reject(error: Error): void }[] = [];
  const work = (entry: number) => {
    begun.push(entry);
    return new Promise<void>((resolve, reject) => ends.push({ resolve, reject }));
  };
  let state = "runs";
  const all = eachAtOnce([1, 2, 3, 4, 5, 6], 3, work).catch(({ message }: Error) => {
    state = message;
  });
  // A timer fires after the promise callbacks that are already due, so whatever could begin has
  // begun.
  const settled = () => new Promise((resolve) => setTimeout(resolve));
  // This ends entry 2, whose place entry 4 takes.
  ends[1]?.resolve();
  await settled();
  expect(begun).toEqual([1, 2, 3, 4]);
  // Entry 1 fails and 3 ends, yet 5 doesn't begin. As 4 is still running, the failure isn't told
  // before ends[3] resolves.
  ends[0]?.reject(new Error("no"));
  ends[2]?.resolve();
  await settled();
  expect([begun, state]).toEqual([[1, 2, 3, 4], "runs"]);
  ends[3]?.resolve();
  await all;
  expect([begun, state]).toEqual([[1, 2, 3, 4], "no"]);
});
