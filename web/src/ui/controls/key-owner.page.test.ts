/*
 * Checks in a real browser who owns the keys after presses, typing, Tab and the closing of layers.
 * Each test starts on a fresh page with the listeners attached anew, which also sets the
 * remembered place back to the canvas. `keyOwner` then combines that place with whatever has the
 * focus at the moment it is asked.
 */
import type {} from "@vitest/browser-playwright";
import { afterEach, beforeEach, expect, test } from "vitest";
import { cdp, page, userEvent } from "vitest/browser";
import { followKeyOwner, keyOwner } from "./key-owner.ts";

const PAGE = `
  <main data-canvas-shortcuts>
    <p>canvas</p>
    <button>tool</button>
    <section data-canvas-no-zoom><p>node's panel</p><button>node's setting</button><input placeholder="prompt"></section>
  </main>
  <header><p>top bar</p><button>settings</button><a href="#open">canvas's link</a></header>
  <div data-canvas-no-zoom><p>assets</p><button>asset</button></div>
  <aside data-canvas-shortcuts-ignore><p>answer</p><button>history</button><button onclick="this.remove()">allow</button><input aria-label="words"></aside>
  <div role="dialog"><p>entry</p></div>
  <div role="dialog" data-canvas-shortcuts-ignore><p>account</p></div>`;

let stop = () => {};
beforeEach(() => {
  document.body.innerHTML = PAGE;
  stop = followKeyOwner();
});
// The listeners sit on the window and would outlive the body's content, so they have to be stopped
// here.
afterEach(() => {
  stop();
  document.body.innerHTML = "";
});

// Beneath "focused" lies a remembered place that shows only once the focus is gone: "history"
// keeps it and gives "focused", while "allow" removes itself when clicked and gives "beside".
test.each([
  ["", "canvas"],
  ["canvas", "canvas"],
  ["tool", "canvas"],
  ["node's panel", "canvas"],
  ["node's setting", "focused"],
  ["prompt", "focused"],
  ["top bar", "beside"],
  ["settings", "beside"],
  ["canvas's link", "beside"],
  ["assets", "beside"],
  ["asset", "focused"],
  ["answer", "beside"],
  ["history", "focused"],
  ["allow", "beside"],
  // A menu belongs to whatever has opened it.
  ["canvas, entry", "canvas"],
  ["answer, entry", "beside"],
  ["answer, canvas", "canvas"],
  ["canvas, account", "beside"],
])("after a press on %j the keys are for: %s", async (pressed, owner) => {
  // Names are pressed in order, and the empty one is dropped, so the first row tests the state
  // before any press.
  for (const name of pressed.split(", ").filter(Boolean)) {
    // Without `exact`, "canvas" would also match "canvas's link", and "asset" would match
    // "assets". The prompt has no text and is found by its placeholder.
    await page.getByText(name, { exact: true }).or(page.getByPlaceholder(name)).click();
  }
  expect(keyOwner()).toBe(owner);
});

// With pointer events off on the body, a press lands on the root element; the dialog's layer turns
// them on again for itself and is hit instead. The question's layer covers a body that still takes
// them.
test.each([
  ["a menu", "", "none"],
  ["a dialog", '<div class="dims" style="position:fixed;inset:0;pointer-events:auto"></div>', "none"],
  ["a question", '<div class="dims" style="position:fixed;inset:0"></div>', ""],
])(
  "a press that closes %s takes the keys from the canvas elsewhere, and never gives them",
  async (_name, layer, others) => {
    const press = async (name: string) => {
      const { left, top, height } = page.getByText(name, { exact: true }).element().getBoundingClientRect();
      document.body.insertAdjacentHTML("beforeend", layer);
      document.body.style.pointerEvents = others;
      const close = () => {
        document.body.style.pointerEvents = "";
        document.querySelector(".dims")?.remove();
        (page.getByText("tool").element() as HTMLElement).focus();
      };
      // Runs in the bubbling phase, after the capturing listener under test, which therefore still
      // meets the layer in place.
      addEventListener("pointerdown", close, { once: true });
      const at = { x: left + 2, y: top + height / 2, button: "left", clickCount: 1 } as const;
      // Sent as raw input, since a click through the locator would wait for the covered element to
      // become reachable.
      await cdp().send("Input.dispatchMouseEvent", { type: "mousePressed", ...at });
      await cdp().send("Input.dispatchMouseEvent", { type: "mouseReleased", ...at });
      return keyOwner();
    };
    // The third press falls on the canvas again, yet the answer's "beside" stays: a closing press
    // gives nothing back.
    expect([await press("canvas"), await press("answer"), await press("canvas")]).toEqual([
      "canvas",
      "beside",
      "beside",
    ]);
  },
);

test("who types or goes elsewhere by keys is at work there, also when the focus is lost", async () => {
  const words = page.getByLabelText("words").element() as HTMLElement;
  // As for whoever comes from another page, where he wrote to the agent.
  words.focus();
  // While the field has the focus the answer would be "focused", so it must lose it before the
  // remembered place can be read.
  words.blur();
  expect(keyOwner()).toBe("canvas");
  words.focus();
  await userEvent.keyboard("y");
  words.blur();
  expect(keyOwner()).toBe("beside");
  await page.getByText("canvas", { exact: true }).click();
  await userEvent.keyboard("{Tab}");
  expect([document.activeElement?.textContent, keyOwner()]).toEqual(["tool", "canvas"]);
  (page.getByPlaceholder("prompt").element() as HTMLElement).focus();
  await userEvent.keyboard("{Tab}");
  expect([document.activeElement?.textContent, keyOwner()]).toEqual(["settings", "beside"]);
});

test("a canvas that opens has them, though the link that led there keeps the focus", async () => {
  await page.getByText("canvas's link").click();
  // Following again stands for the canvas that opens; the new `stop` is kept so that `afterEach`
  // ends the right listeners.
  stop();
  stop = followKeyOwner();
  expect(keyOwner()).toBe("canvas");
});

test("nothing beneath a dialog has them", () => {
  // The focus is on the body here, so only the search for an open dialog can turn "canvas" into
  // "focused".
  document.body.insertAdjacentHTML("beforeend", "<div data-slot=dialog-content data-state=open></div>");
  expect(keyOwner()).toBe("focused");
});
