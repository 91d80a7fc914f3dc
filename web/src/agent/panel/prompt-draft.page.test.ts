/*
 * Checks in a browser how the draft hook and the stored texts work together: when a text is
 * written, when it is dropped, and what a draft looks like when it is read back. Each test makes
 * its own projects in the shared project store, so the canvas ids keep the drafts apart.
 */
import { expect, test } from "vitest";
import { renderHook } from "vitest-browser-react";
import { keepUnfinished, readUnfinished } from "../../lib/storage/unfinished.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { usePromptDraft } from "./prompt-draft.ts";

const FORM = "agent prompts";
const kept = () => Object.values(readUnfinished(FORM)).map(({ edited }) => edited);
const open = async () => {
  // The stored projects must have been loaded before a test adds its own.
  await expect.poll(() => useProjectStore.getState().hydrationStatus).toBe("success");
  const { projectId, canvasId } = useProjectStore.getState().createProject("p");
  const { result, act } = await renderHook(() => usePromptDraft(canvasId));
  const edit = (text: string) => act(() => result.current.change(() => ({ text })));
  return { projectId, canvasId, result, act, edit };
};

test("what is half written is kept until it is sent, or its canvas is deleted", async () => {
  const [fox, bay] = [await open(), await open()];
  await fox.edit("a fox");
  await bay.edit("a bay");
  expect(kept()).toEqual(["a fox", "a bay"]);
  // The edit that follows writes all kept texts anew and leaves out those whose canvas can't be
  // found any more.
  useProjectStore.getState().deleteProjects([fox.projectId]);
  await bay.edit("a bay at night");
  expect(kept()).toEqual(["a bay at night"]);
  await bay.act(() => bay.result.current.clear());
  expect(bay.result.current.draft.text).toBe("");
  expect(kept()).toEqual(["a bay at night"]);
  // Clearing left the stored text alone, but any change stores the draft as it is now. Its text is
  // empty, so the entry goes.
  await bay.act(() => bay.result.current.change(() => ({ references: [] })));
  expect(kept()).toEqual([]);
});

test("it still names a node that has nothing to show by then", async () => {
  const { canvasId, result, act } = await open();
  const fox = { id: "n", nodeId: "n", kind: "image", label: "Image 3", title: "fox.png", active: true } as const;
  await act(() => result.current.change(() => ({ text: "like @Image 3", references: [fox] })));
  const written = readUnfinished(FORM)[canvasId];
  const { projectId, canvasId: next } = useProjectStore.getState().createProject("p");
  // Under the new canvas id there is no draft in memory, so the hook has to read the stored one,
  // as after a restart.
  keepUnfinished(FORM, written && { [next]: written });
  const again = await renderHook(() => usePromptDraft(next));
  expect(again.result.current.draft).toMatchObject({ text: "like @Image 3", references: [fox] });
  useProjectStore.getState().deleteProjects([projectId]);
});
