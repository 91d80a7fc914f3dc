/*
 * Drags a file and a link over a paragraph and a text field and checks which are refused.
 */
import { afterEach, expect, test } from "vitest";
import { refuseStrayDrops } from "./stray-drops.ts";

const stop = refuseStrayDrops();
afterEach(() => {
  stop();
  document.body.replaceChildren();
});

test("files and links open no window wherever they are dropped, and text still gets into fields", () => {
  const [list, field] = [document.createElement("p"), document.createElement("input")];
  document.body.append(list, field);
  const isRefused = (target: Element, what: File | string) => {
    const dataTransfer = new DataTransfer();
    if (what instanceof File) dataTransfer.items.add(what);
    else dataTransfer.setData("text/uri-list", what);
    // A refused drag has its default prevented, which makes dispatching return false.
    return !target.dispatchEvent(new DragEvent("dragover", { dataTransfer, bubbles: true, cancelable: true }));
  };
  const file = new File(["x"], "a.png");
  const link = "https://example.com";
  // One row for each target, file first and link second: only the field accepts the link, as text.
  expect([list, field].map((target) => [isRefused(target, file), isRefused(target, link)])).toEqual([
    [true, true],
    [true, false],
  ]);
});
