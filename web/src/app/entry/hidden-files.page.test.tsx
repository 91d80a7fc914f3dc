/*
 * Gives the page a host whose lists of files can't be read and watches the notices. Each test sets
 * up a fake bridge with just the calls it needs, starts the watching and then lets the list
 * recover. The host's errors must begin with the very words the watched code looks for, since the
 * rest is shown as the path.
 */
import { afterEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { render } from "vitest-browser-react";
import { readProjectFile } from "../../project/media/project-files.ts";
import { createProjectRecord } from "../../project/store/project-records.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { ProjectFileAssetRef } from "../../types/media.ts";
import { Notices } from "../../ui/controls/notify.tsx";
import { showHiddenFiles } from "./hidden-files.ts";

/**
 * Does nothing until a test has started the watching, so the clean-up also works after an early
 * failure.
 */
let stop = () => {};
afterEach(() => {
  stop();
  delete window.lumavane;
});

test("a damaged list of files is told once, with its path, until it can be read again", async () => {
  await render(<Notices />);
  const read = vi.fn(
    async () => ({ ok: false, error: "资产索引损坏，拒绝覆盖：/film/.lumavane/assets.json" }) as object,
  );
  window.lumavane = { projectAssets: { read, onChanged: () => () => {} } } as unknown as typeof window.lumavane;
  stop = showHiddenFiles();
  useProjectStore.setState({ projects: [{ ...createProjectRecord("Film"), id: "p", workspacePath: "/film" }] });
  const ask = (assetId: string) =>
    readProjectFile({ backend: "project-file", projectId: "p", assetId } as ProjectFileAssetRef);

  // Two files of one project fail with the same error. The notice belongs to the project, so there
  // is one and not two.
  await Promise.all(["a", "b"].map(ask));
  const notice = page.getByText("此项目的文件列表已损坏");
  await expect.element(notice).toHaveTextContent("/film/.lumavane/assets.json");
  expect(notice.elements()).toHaveLength(1);
  // From here on reading succeeds, which takes the project off the hidden ones and dismisses its
  // notice.
  read.mockResolvedValue({ ok: true, value: { bytes: new Uint8Array(), record: {} } });
  await ask("a");
  await expect.element(notice).not.toBeInTheDocument();
});

test("so is the one of the library", async () => {
  await render(<Notices />);
  const list = vi.fn(
    async () => ({ ok: false, error: "资产索引损坏，拒绝覆盖：/library/.lumavane/assets.json" }) as object,
  );
  // Keeps the listener that is registered below, so that the test can play a change in the library
  // itself.
  let change = (_event: object) => {};
  const onChanged = (listener: typeof change) => {
    change = listener;
    return () => {};
  };
  window.lumavane = { libraryAssets: { list, onChanged } } as unknown as typeof window.lumavane;
  stop = showHiddenFiles();
  const notice = page.getByText("素材库的文件列表已损坏");
  await expect.element(notice).toHaveTextContent("/library/.lumavane/assets.json");
  // The new answer alone changes nothing on screen; the event after it is what the test expects to
  // have the list read again.
  list.mockResolvedValue({ ok: true, value: { assets: [] } });
  change({ type: "missing", ref: { assetId: "a" } });
  await expect.element(notice).not.toBeInTheDocument();
});
