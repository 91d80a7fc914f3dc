/*
 * Drives both prompt boxes in a real browser, since caret, focus and key presses are what is
 * tested. Most checks compare the two sides of a prompt: the text handed to onChange, read by
 * value(), and the chips drawn in the box. showPrompt mounts two label boxes on one state, while
 * the composed box and the menu case are rendered by their own tests. The mocks are shared by the
 * whole module and emptied before each test.
 */
import { useState } from "react";
import { beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import "../../app/styles.css";
import type { AssetCandidate } from "../../generation/library/use-library-references.ts";
import type { ComposerReference } from "../../project/graph/references.ts";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../ui/controls/dropdown-menu.tsx";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import type { ReferenceInput } from "../generation/reference-input.ts";
import { ComposedPromptBox, PromptBox } from "./prompt-box.tsx";

/**
 * The picture is held in the address itself, so no test waits for a request.
 */
const PIXEL = "data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///ywAAAAAAQABAAACAUwAOw==";
/**
 * Label and title differ on purpose: "Image 2" is what the text holds, "picture 2" is what the
 * chip has as its tooltip.
 */
const reference = (index: number, more: Partial<ComposerReference> = {}): ComposerReference => ({
  id: `n${index}`,
  nodeId: `n${index}`,
  kind: "image",
  label: `Image ${index}`,
  title: `picture ${index}`,
  previewUrl: PIXEL,
  active: true,
  ...more,
});
const ASSET: AssetCandidate = { assetId: "a1", kind: "image", title: "Cat", coverUrl: PIXEL };
const onChange = vi.fn<(value: string) => void>();
const onSubmit = vi.fn();
/**
 * Is undefined until something has been changed, as the start text is not reported.
 */
const value = () => onChange.mock.lastCall?.[0];

// Calls left from an earlier test would falsify value() and the count of submits. The language is
// fixed because the tests look for English words such as "Unknown asset".
beforeEach(() => {
  vi.clearAllMocks();
  setUiLanguage("en-US");
});

/**
 * Both boxes write to one state, so what is typed in the first must be drawn by the second from
 * its value alone. Only the first can submit.
 */
function Prompts({ start, ...box }: { start: string; references: ComposerReference[]; assets: AssetCandidate[] }) {
  const [value, setValue] = useState(start);
  const change = (next: string) => {
    onChange(next);
    setValue(next);
  };
  const shared = { value, onChange: change, references: box.references, assetCandidates: box.assets };
  return (
    <>
      <PromptBox {...shared} onSubmit={onSubmit} placeholder="prompt" />
      <PromptBox {...shared} placeholder="large" />
    </>
  );
}

async function showPrompt(start: string, references: ComposerReference[], assets: AssetCandidate[] = []) {
  const screen = await render(<Prompts start={start} references={references} assets={assets} />);
  // A chip with just a picture has no text content, so its tooltip is taken instead.
  const chips = (name: string) =>
    [...screen.getByRole("textbox", { name }).element().querySelectorAll("[contenteditable=false]")].map(
      (one) => one.textContent || one.getAttribute("title"),
    );
  return { screen, chips, box: screen.getByRole("textbox", { name: "prompt" }) };
}

test("a picture is mentioned by '@', shown as a chip in both boxes, and gone after one Backspace", async () => {
  const { screen, chips, box } = await showPrompt("", [reference(1), reference(2)], [ASSET]);
  await box.click();
  await userEvent.keyboard("put @");
  await expect.element(screen.getByRole("button", { name: "Image 1" })).toHaveAttribute("aria-current", "true");
  // The rows are Image 1, Image 2 and Cat. Going up from the first wraps round to Cat, and once
  // more leads to Image 2.
  await userEvent.keyboard("{ArrowUp}{ArrowUp}");
  await expect.element(screen.getByRole("button", { name: "Image 2" })).toHaveAttribute("aria-current", "true");
  await userEvent.keyboard("{Enter}");
  expect(value()).toBe("put Image 2 ");
  expect(onSubmit).not.toHaveBeenCalled();
  await expect.poll(() => chips("large")).toEqual(["picture 2"]);
  // One Backspace takes the whole chip. The blank before it and the one added with it both stay,
  // which leaves "put" with two blanks.
  await userEvent.keyboard("{Backspace}");
  expect(value()).toBe("put  ");
  // The caret now stands between the two blanks, so the new token gets its own blank and the old
  // one follows it.
  await userEvent.keyboard("@cat");
  await screen.getByRole("button", { name: "Cat" }).click();
  expect(value()).toBe("put @[asset:a1]  ");
  await expect.element(box).toHaveFocus();
  await userEvent.keyboard("{Enter}");
  expect(onSubmit).toHaveBeenCalledOnce();
});

test("the Enter that confirms a word neither mentions nor submits; an ended query closes the list", async () => {
  const { screen, box } = await showPrompt("", [reference(1)]);
  await box.click();
  await userEvent.keyboard("@");
  const row = screen.getByRole("button", { name: "Image 1" });
  await expect.element(row).toBeVisible();
  // Key code 229 marks a key press that an input method is handling, here the Enter that accepts a
  // composed word.
  const enter = new KeyboardEvent("keydown", { key: "Enter", keyCode: 229, bubbles: true });
  box.element().dispatchEvent(enter);
  expect(value()).toBe("@");
  expect(onSubmit).not.toHaveBeenCalled();
  await userEvent.keyboard(" ");
  await expect.element(row).not.toBeInTheDocument();
  await userEvent.keyboard("@");
  await expect.element(row).toBeVisible();
  await userEvent.keyboard("{Escape}");
  await expect.element(row).not.toBeInTheDocument();
});

test("the longest label wins, inactive references stay text, an asset that is gone keeps its place", async () => {
  const references = [reference(1), reference(12), reference(3, { active: false })];
  // "Image 12" must not be read as "Image 1" and a 2. There is no reference 13, so "Image 13"
  // becomes the chip of Image 1 followed by a plain 3. A node token means nothing in a box that
  // works with labels.
  const text = "Image 12, Image 13, Image 3 @[asset:gone] @[node:n1]";
  const { chips, box } = await showPrompt(text, references);
  expect(chips("prompt")).toEqual(["picture 12", "picture 1", "Unknown asset"]);
  await expect.element(box).toHaveTextContent(", 3, Image 3 Unknown asset @[node:n1]");
});

test("a composed prompt names its inputs by their nodes and shows the unknown ones as they are written", async () => {
  // The image input holds two pictures, from which the tooltip "views ×2" comes.
  const inputs: ReferenceInput[] = [
    { nodeId: "t", type: "text", title: "note", text: "a blue sky" },
    { nodeId: "g", type: "group", title: "set", children: [] },
    { nodeId: "p", type: "image", title: "views", images: [1, 2].map((id) => image(String(id))) },
  ];
  const screen = await render(
    <ComposedPromptBox value="@[node:t] @[node:x]" onChange={onChange} inputs={inputs} placeholder="compose" />,
  );
  const box = screen.getByRole("textbox");
  await expect.element(box).toHaveTextContent("a blue sky @[node:x]");
  await box.click();
  // The row is named by type and number, so "views" finds it through the title in its search text.
  await userEvent.keyboard("{Control>}{End}{/Control}@views");
  await userEvent.keyboard("{Enter}");
  expect(value()).toBe("@[node:t] @[node:x]@[node:p] ");
  await expect.element(screen.getByTitle("views ×2")).toBeVisible();
  await screen.getByRole("img", { name: "views" }).click();
  await expect.element(screen.getByRole("dialog", { name: "Referenced image preview" })).toBeVisible();
});

/**
 * Stands below the test that uses it, which works because the test body runs after the module has
 * loaded.
 */
const image = (id: string) => ({ id, name: id, type: "image/png", dataUrl: PIXEL });

/** The canvas draws a new node with the next frame, while the menu is still fading. */
function PromptFromMenu() {
  const [shown, setShown] = useState(false);
  return (
    <>
      <DropdownMenu modal={false}>
        <DropdownMenuTrigger>add</DropdownMenuTrigger>
        <DropdownMenuContent>
          <DropdownMenuItem onSelect={() => requestAnimationFrame(() => setShown(true))}>image</DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      {shown && (
        <PromptBox value="" onChange={onChange} references={[]} assetCandidates={[]} placeholder="new" autoFocus />
      )}
    </>
  );
}

test("the prompt of a node that was chosen in a menu can be written at once", async () => {
  const screen = await render(<PromptFromMenu />);
  await screen.getByText("add").click();
  await screen.getByText("image").click();
  // The focus is checked only after the menu has left the page, so a menu that takes the focus
  // while closing would fail the test.
  await expect.poll(() => document.querySelector("[role=menu]")).toBeNull();
  await expect.element(screen.getByRole("textbox", { name: "new" })).toHaveFocus();
});
