/*
 * Sends wheel events as a trackpad or a mouse would and looks at which are refused. Both tests
 * share one registration, so it ends after the last of them.
 */
import { afterAll, expect, test, vi } from "vitest";
import { keepPinchesOffPage } from "./pinches.ts";

const stop = keepPinchesOffPage();
afterAll(stop);

/**
 * Dispatching returns false once a listener has prevented the default. A negative delta enlarges,
 * a positive one shrinks.
 */
const isRefused = (ctrlKey: boolean, deltaY = -4) =>
  !document.body.dispatchEvent(new WheelEvent("wheel", { ctrlKey, deltaY, bubbles: true, cancelable: true }));

test("a pinch never enlarges the page, and Ctrl with the wheel still does", () => {
  const press = (type: string, ctrlKey: boolean) =>
    document.body.dispatchEvent(new KeyboardEvent(type, { key: "Control", ctrlKey, bubbles: true }));
  expect([isRefused(false), isRefused(true)]).toEqual([false, true]);
  press("keydown", true);
  expect(isRefused(true)).toBe(false);
  press("keyup", false);
  expect(isRefused(true)).toBe(true);
  press("keydown", true);
  // The key's release never arrives here, so losing the focus has to count as one.
  dispatchEvent(new FocusEvent("blur"));
  expect(isRefused(true)).toBe(true);
});

test("what a document in a node has enlarged can be made small again", () => {
  const scale = vi.spyOn(visualViewport as VisualViewport, "scale", "get").mockReturnValue(1.5);
  // At a scale of 1.5 shrinking passes and enlarging is still refused; at 1 both are.
  expect([isRefused(true, 4), isRefused(true)]).toEqual([false, true]);
  scale.mockReturnValue(1);
  expect(isRefused(true, 4)).toBe(true);
  scale.mockRestore();
});
