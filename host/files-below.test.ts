/*
 * Builds a real folder tree with links in it, and checks which paths filesBelow yields.
 */
import { mkdir, mkdtemp, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { filesBelow } from "./files-below.ts";

test("only real files in real folders are below a folder", async () => {
  const root = await mkdtemp(join(tmpdir(), "below-"));
  const folder = join(root, "folder");
  await mkdir(join(folder, "a/b"), { recursive: true });
  for (const file of ["elsewhere.txt", "folder/top.txt", "folder/a/b/deep.txt"]) await writeFile(join(root, file), "");
  // This link leads to a folder above its own: following it would find elsewhere.txt and then go
  // round in circles.
  await symlink(root, join(folder, "a/up"));
  await symlink("..", join(folder, "a/b/up"));
  await symlink(join(root, "elsewhere.txt"), join(folder, "linked.txt"));
  const found: string[] = [];
  for await (const path of filesBelow(folder)) found.push(path);
  // Sorted, because the order in which a folder is read isn't promised.
  expect(found.sort()).toEqual([join(folder, "a/b/deep.txt"), join(folder, "top.txt")]);
});
