/*
 * Checks which folder ensureWorkspaces and workspaceOf give to media whose projects are no longer
 * in the store. A fake host stands in for the real one and counts its calls.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createProjectRecord } from "../project/store/project-records.ts";
import { useProjectStore } from "../project/store/project-store.ts";
import { collectMedia } from "./named-media.ts";
import { ensureWorkspaces, workspaceOf } from "./workspaces.ts";

afterEach(() => {
  // The fake bridge sits on the global window, so it would otherwise outlive this test.
  delete window.lumavane;
});

test("files of projects that are gone have a folder: the one that was left here, else a new one", async () => {
  const make = vi.fn(async (projectId: string) => ({ ok: true, path: `/new/${projectId}` }));
  window.lumavane = { agent: { ensureProjectWorkspace: make } } as unknown as typeof window.lumavane;
  // The project has to be stored with its folder and then removed: that leaves "/film" to be found
  // without a record.
  useProjectStore.setState({ projects: [{ ...createProjectRecord("Film"), id: "left", workspacePath: "/film" }] });
  useProjectStore.setState({ projects: [] });

  const refOf = (projectId: string, assetId: string) =>
    ({ backend: "project-file", projectId, assetId, relativePath: "assets/a.png", revision: 1 }) as const;
  const media = collectMedia([refOf("left", "a"), refOf("elsewhere", "b"), refOf("elsewhere", "c")]);
  await ensureWorkspaces([], media);
  expect(["left", "elsewhere"].map(workspaceOf)).toEqual(["/film", "/new/elsewhere"]);
  // "elsewhere" is named by two media but goes through a Set, and "left" already has a folder, so
  // the host is asked once.
  expect(make).toHaveBeenCalledTimes(1);
  expect(useProjectStore.getState().projects).toEqual([]);
});
