import { afterEach, expect, test } from "vitest";
import { keepPinchesOffPage } from "./pinches.ts";

const stop = keepPinchesOffPage();
afterEach(stop);

test("a pinch never enlarges the page, and Ctrl with the wheel still does", () => {
  const isRefused = (ctrlKey: boolean) =>
    !document.body.dispatchEvent(new WheelEvent("wheel", { ctrlKey, bubbles: true, cancelable: true }));
  const press = (type: string, ctrlKey: boolean) =>
    document.body.dispatchEvent(new KeyboardEvent(type, { key: "Control", ctrlKey, bubbles: true }));
  expect([isRefused(false), isRefused(true)]).toEqual([false, true]);
  press("keydown", true);
  expect(isRefused(true)).toBe(false);
  press("keyup", false);
  expect(isRefused(true)).toBe(true);
  press("keydown", true);
  dispatchEvent(new FocusEvent("blur"));
  expect(isRefused(true)).toBe(true);
});
