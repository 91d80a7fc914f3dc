/*
 * Runs the asset and workspace channels end to end: real door, stores and files in a temporary
 * folder, with only the shell faked. Each test builds its own set through one setup function,
 * invokes channels as a page would, and closes the set at the end. A table of good payloads and
 * changes that spoil them drives the refusal test. The other test follows one file from writing
 * through an outside edit to the pushes that the windows receive, so its steps depend on their
 * order.
 */
import { mkdtemp, rename, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { LibraryAssetCommit, ProjectAssetCommit } from "#lib/assets/records.ts";
import { appFolders } from "../app-folders.ts";
import { createDoor } from "../channels.ts";
import { createFakeShell, type FakePage } from "../shell/fake.ts";
import type { ShellPage } from "../shell/types.ts";
import { registerLibraryAssetIpc } from "./library-channels.ts";
import { createLibraryAssetStore } from "./library-store.ts";
import { createMountedFolders } from "./mounted-folders.ts";
import { registerProjectAssetIpc } from "./project-channels.ts";
import { createProjectAssetStore } from "./project-store.ts";
import { registerProjectWorkspaceIpc } from "./workspace.ts";

const windowOptions = { width: 1, height: 1, minWidth: 1, minHeight: 1, backgroundColor: "" };

async function setUp() {
  const root = await mkdtemp(join(tmpdir(), "channels-"));
  const shell = createFakeShell({});
  // All three come from the same shell, so they differ only in whether the door's list names them.
  // The cast gives the mapped array its fixed length.
  const [page, other, stranger] = [1, 2, 3].map(() => shell.createWindow(windowOptions).page) as [
    FakePage,
    FakePage,
    FakePage,
  ];
  // One list decides both who may ask and who is told of changes. The third page is left out,
  // which makes it the stranger.
  const pages: ShellPage[] = [page, other];
  const door = createDoor(shell.channels, (sender) => pages.includes(sender));
  const access = { door, recipients: () => pages };
  const projects = createProjectAssetStore();
  const library = createLibraryAssetStore({ root: join(root, "library") });
  const removers = [
    registerProjectAssetIpc({ ...access, store: projects }),
    registerLibraryAssetIpc({ ...access, store: library }),
    registerProjectWorkspaceIpc(door, appFolders(root), createMountedFolders(join(root, "mounted.json"))),
  ];
  // Channels go first, so that no new request reaches a store that is closing.
  const close = async () => {
    for (const remove of removers) remove();
    await Promise.all([projects.close(), library.close()]);
  };
  return { page, other, stranger, close };
}

/** Each change of a good payload that must be refused. */
const BROKEN: [channel: string, refusal: string, good: object, changes: object[]][] = [
  [
    "project-assets:write",
    "无效的项目资产参数",
    {
      projectId: "p",
      workspacePath: "/x",
      name: "a",
      mimeType: "",
      bytes: new Uint8Array(),
      source: { type: "derived" },
    },
    [
      { bytes: [1] },
      { name: "" },
      { mimeType: undefined },
      { source: { type: "other" } },
      { source: { type: "derived", role: "x" } },
      { source: { type: "derived", version: 1.5 } },
      { source: { type: "derived", nodeId: 1 } },
    ],
  ],
  [
    "project-assets:read",
    "无效的项目资产参数",
    {
      workspacePath: "/x",
      ref: { backend: "project-file", assetId: "a", projectId: "p", relativePath: "r", revision: 1 },
    },
    [
      { workspacePath: 1 },
      { ref: null },
      { ref: { backend: "project-file", assetId: "a", projectId: "p", relativePath: "r", revision: "3" } },
    ],
  ],
  [
    "project-assets:restore",
    "无效的项目资产参数",
    {
      projectId: "p",
      workspacePath: "/x",
      assetId: "a",
      relativePath: "r",
      revision: 1,
      originalName: "a",
      kind: "image",
      mimeType: "",
      bytes: new Uint8Array(),
      source: { type: "webdav-restore" },
    },
    [{ kind: "film" }, { sha256: 1 }, { revision: 1.5 }],
  ],
  [
    "library-assets:write",
    "无效的素材库参数",
    { name: "a", mimeType: "", title: "", bytes: new Uint8Array() },
    [{ title: undefined }, { tags: ["a", 1] }, { note: 1 }, { bytes: "x" }],
  ],
  [
    "library-assets:read",
    "无效的素材库参数",
    { backend: "library-file", assetId: "a", relativePath: "r", revision: 1 },
    [{ backend: "project-file" }, { revision: "3" }],
  ],
  [
    "project:relocate-workspace",
    "非法参数",
    { projectId: "p", sourcePath: "/a", targetPath: "/b" },
    [{ targetPath: null }],
  ],
  ["project:find-moved-workspaces", "非法参数", { p: "/a" }, [{ q: 1 }]],
];

// Three answers are told apart for each channel: the stranger's refusal, the channel's own
// refusal, and anything else for a good payload.
test("strangers and broken payloads get an answer, never a file", async () => {
  const { page, stranger, close } = await setUp();
  for (const [channel, refusal, good, changes] of BROKEN) {
    // The payload is broken too, yet the answer is about the sender: that check must come before
    // the one of the payload.
    expect(await stranger.invoke(channel, null)).toEqual({ ok: false, error: "不受信任的渲染进程" });
    expect(await page.invoke(channel, null)).toEqual({ ok: false, error: refusal });
    // Good means well formed only. A folder such as "/x" may still make the request fail, but with
    // another text than the refusal.
    expect(await page.invoke(channel, good)).not.toEqual({ ok: false, error: refusal });
    for (const change of changes) {
      // The spread is shallow: a changed `source` or `ref` replaces the whole object, so those
      // entries in the table repeat the fields that stay valid.
      expect(await page.invoke(channel, { ...good, ...change })).toEqual({ ok: false, error: refusal });
    }
  }
  await close();
});

test("a page gets a folder, keeps a file in it, and every window hears once of a change", async () => {
  const { page, other, close } = await setUp();
  // Most channels answer with `value`, the one for the folder with `path` beside `ok`. The cast
  // claims both, and only `ok` is checked here, so a refusal fails the test at once with its text.
  const call = async <T>(channel: string, ...args: unknown[]) => {
    const answer = (await page.invoke(channel, ...args)) as { ok: true; value: T; path: string };
    expect(answer).toMatchObject({ ok: true });
    return answer;
  };
  const { path: workspacePath } = await call("project:ensure-workspace", "p", "Film");
  await call("project-assets:watch", "p", workspacePath);
  // Watching twice must not double the notices: further down each page has exactly one.
  await call("project-assets:watch", "p", workspacePath);
  const bytes = new TextEncoder().encode("picture");
  // `mark` is no field that the channel needs. It must come back in the record all the same.
  const source = { type: "generated", mark: 1 };
  const input = { projectId: "p", workspacePath, name: "a.png", mimeType: "image/png", bytes, source };
  const { ref, record } = (await call<ProjectAssetCommit>("project-assets:write", input)).value;
  expect(record.source).toEqual(source);
  expect((await call("project-assets:read", { workspacePath, ref })).value).toEqual({ record, bytes });

  // Written under an unlisted name and then renamed over the asset, the new content appears in one
  // step, and the watcher can't meet it half written.
  await writeFile(join(workspacePath, "edited"), "edited");
  await rename(join(workspacePath, "edited"), join(workspacePath, ref.relativePath));
  await vi.waitFor(() => expect(other.pushes).toHaveLength(1));
  // The write listed the file with revision 1, and `observeFile` adds one when the digest differs:
  // 1 + 1 = 2.
  const event = { type: "changed", record: expect.objectContaining({ assetId: ref.assetId, revision: 2 }) };
  for (const { pushes } of [page, other]) {
    // The whole list is compared, so a push for the page's own write would fail here as well.
    expect(pushes).toEqual([{ channel: "project-assets:changed", args: [event] }]);
  }
  expect((await call("project-assets:unwatch", "p")).value).toBe(true);

  const text = { name: "a.txt", mimeType: "text/plain", title: "", bytes };
  const saved = (await call<LibraryAssetCommit>("library-assets:write", text)).value;
  // The channel takes a reference bare or wrapped in an object, and both must find the same
  // record.
  for (const payload of [saved.ref, { ref: saved.ref }]) {
    expect((await call("library-assets:stat", payload)).value).toEqual({ status: "ready", record: saved.record });
  }
  // Nobody asked to watch the library: the write itself is announced. The last push is taken
  // because the project's event is still in the list.
  expect(page.pushes.at(-1)).toEqual({
    channel: "library-assets:changed",
    args: [{ type: "changed", record: saved.record }],
  });
  await close();
});
