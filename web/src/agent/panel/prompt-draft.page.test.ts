import { expect, test } from "vitest";
import { renderHook } from "vitest-browser-react";
import { readUnfinished } from "../../lib/storage/unfinished.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { usePromptDraft } from "./prompt-draft.ts";

test("what is half written is kept until it is sent, or its canvas is deleted", async () => {
  await expect.poll(() => useProjectStore.getState().hydrationStatus).toBe("success");
  const write = async (text: string) => {
    const { projectId, canvasId } = useProjectStore.getState().createProject("p");
    const { result, act } = await renderHook(() => usePromptDraft(canvasId));
    const edit = (next: string) => act(() => result.current.change(() => ({ text: next })));
    await edit(text);
    return { projectId, edit };
  };
  const kept = () => Object.values(readUnfinished("agent prompts")).map(({ edited }) => edited);
  const [fox, bay] = [await write("a fox"), await write("a bay")];
  expect(kept()).toEqual(["a fox", "a bay"]);
  useProjectStore.getState().deleteProjects([fox.projectId]);
  await bay.edit("a bay at night");
  expect(kept()).toEqual(["a bay at night"]);
  await bay.edit("");
  expect(kept()).toEqual([]);
});
