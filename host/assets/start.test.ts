/*
 * Starts the whole program on a fake shell with a temporary home, then checks through the page's
 * channels where a project folder and a library file end up.
 */
import { mkdtemp, readFile, realpath } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { LibraryAssetCommit } from "#lib/assets/records.ts";
import { startHost } from "../main.ts";
import { createFakeShell } from "../shell/fake.ts";

test("the started program keeps projects and library in the user's home folder", async () => {
  // The temporary folder may be reached through a link, while workspaces answer with real paths;
  // unresolved, the expected path could differ.
  const home = await realpath(await mkdtemp(join(tmpdir(), "home-")));
  const shell = createFakeShell({});
  await startHost(shell, { env: {}, platform: "linux" }, home);
  const invoke = async (channel: string, ...args: unknown[]) => shell.windows[0]?.page.invoke(channel, ...args);
  // The folder name joins the cleaned title and the last eight characters of the id, `Hi6B-myT`.
  expect(await invoke("project:ensure-workspace", "V1StGXR8_Z5jdHi6B-myT", "My Film: Part 2")).toEqual({
    ok: true,
    path: join(home, "lumavane-workspace/My-Film-Part-2-Hi6B-myT"),
  });
  const text = { name: "Notes.md", mimeType: "text/markdown", title: "", bytes: new TextEncoder().encode("# Hi") };
  const { value } = (await invoke("library-assets:write", text)) as { value: LibraryAssetCommit };
  expect(await readFile(join(home, "lumavane-workspace/library", value.ref.relativePath), "utf8")).toBe("# Hi");
  shell.quit();
  await shell.exited;
});
