import { afterEach, beforeEach, expect, test } from "vitest";
import { page } from "vitest/browser";
import { followKeyOwner, keyOwner } from "./key-owner.ts";

const PAGE = `
  <main data-canvas-shortcuts>
    <p>canvas</p>
    <button>tool</button>
    <section data-canvas-no-zoom><p>node's panel</p><button>node's setting</button><input placeholder="prompt"></section>
  </main>
  <header><p>top bar</p><button>settings</button></header>
  <div data-canvas-no-zoom><p>assets</p><button>asset</button></div>
  <aside data-canvas-shortcuts-ignore><p>answer</p><button>history</button><button onclick="this.remove()">allow</button></aside>
  <div role="dialog"><p>entry</p></div>`;

let stop = () => {};
beforeEach(() => {
  document.body.innerHTML = PAGE;
  stop = followKeyOwner();
});
afterEach(() => {
  stop();
  document.body.innerHTML = "";
});

test.each([
  ["", "canvas"],
  ["canvas", "canvas"],
  ["tool", "canvas"],
  ["node's panel", "canvas"],
  ["node's setting", "focused"],
  ["prompt", "focused"],
  ["top bar", "beside"],
  ["settings", "beside"],
  ["assets", "beside"],
  ["asset", "focused"],
  ["answer", "beside"],
  ["history", "focused"],
  ["allow", "beside"],
  // A menu belongs to whatever has opened it.
  ["canvas, entry", "canvas"],
  ["answer, entry", "beside"],
  ["answer, canvas", "canvas"],
])("after a press on %j the keys are for: %s", async (pressed, owner) => {
  for (const name of pressed.split(", ").filter(Boolean)) {
    await page.getByText(name, { exact: true }).or(page.getByPlaceholder(name)).click();
  }
  expect(keyOwner()).toBe(owner);
});

test("nothing beneath a dialog has them", () => {
  document.body.insertAdjacentHTML("beforeend", "<div data-slot=dialog-content data-state=open></div>");
  expect(keyOwner()).toBe("focused");
});
