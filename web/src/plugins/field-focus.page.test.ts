import { expect, test } from "vitest";
import { renderHook } from "vitest-browser-react";
import { useFieldRef } from "../../../plugins/src/sdk/node-texts.ts";
import type { NodeContext } from "../project/model/node-context.ts";
import { getPluginRuntime } from "./runtime.ts";

test("the field of a node that comes into view open leaves the keyboard where it is", async () => {
  getPluginRuntime();
  const takesFocus = (props?: { editing: boolean }) =>
    useFieldRef({ node: { metadata: props } } as unknown as NodeContext) !== undefined;
  const { result, rerender } = await renderHook(takesFocus, { initialProps: { editing: true } });
  expect(result.current).toBe(false);
  await rerender({ editing: false });
  await rerender({ editing: true });
  expect(result.current).toBe(true);
});
