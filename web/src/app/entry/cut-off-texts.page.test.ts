/*
 * Shows texts in boxes of 60 pixels, moves the pointer over them and reads the title they have
 * afterwards. The styles are loaded because being cut off is measured from the real layout.
 */
import { afterEach, expect, test } from "vitest";
import "../styles.css";
import { showCutOffTexts } from "./cut-off-texts.ts";

const stop = showCutOffTexts();
afterEach(() => {
  stop();
  document.body.replaceChildren();
});

test("the pointer reads a name that is cut off, and a tooltip that was there stays", () => {
  document.body.innerHTML = `<p class="truncate" style="width: 60px"><b>Quarterly</b> review</p>
    <button title="Rename"><span class="truncate" style="display: block; width: 60px">Quarterly review</span></button>`;
  const [name, label] = document.querySelectorAll<HTMLElement>(".truncate") as unknown as [HTMLElement, HTMLElement];
  const tooltip = (text: HTMLElement) => {
    text.dispatchEvent(new PointerEvent("pointerover", { bubbles: true }));
    return text.title;
  };
  // The label is cut off too, but its button has a title of its own, so the label gets none.
  expect([tooltip(name), tooltip(label)]).toEqual(["Quarterly review", ""]);
  name.style.width = "400px";
  expect(tooltip(name)).toBe("");
});
