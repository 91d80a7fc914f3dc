/*
 * Types, pastes and clicks in a real browser to pin down how the composer behaves. A small owner
 * component keeps the prompt, references and attachments as state and copies the prompt into a
 * module variable that the tests read. The two mocks record calls, so submitting leaves the prompt
 * as it was; in the last test it also switches the composer to sending. Keys and clicks come from
 * the browser driver, while pasting goes through events made by hand.
 */
import { useState } from "react";
import { toast } from "sonner";
import { beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import "../../app/styles.css";
import type { ComposerReference } from "../../project/graph/references.ts";
import type { PromptAttachment } from "../state/panel-store.ts";
import { toPromptAttachment } from "../state/prompt-attachment.ts";
import { AgentComposer } from "./agent-composer.tsx";

const reference = (nodeId: string, label: string): ComposerReference => ({
  id: nodeId,
  nodeId,
  kind: "text",
  label,
  title: `Note ${nodeId}`,
  active: true,
});
/**
 * Both labels begin with what the first test types behind @, so the list has two entries and it
 * shows which one is taken.
 */
const OFFERED = [reference("a", "Text 1"), reference("b", "Text 2")];
const COMMANDS = [{ name: "film", description: "Makes a Film of fish" }];
const onSubmit = vi.fn();
const onStop = vi.fn();
// The mocks are shared, so without this a count such as "called once" would include the calls of
// earlier tests.
beforeEach(() => vi.clearAllMocks());

/**
 * Written on each render of Owner, so a test can read the latest value without looking into the
 * text box.
 */
let prompt = "";
function Owner({ sending = false }: { sending?: boolean }) {
  const [value, setValue] = useState("");
  const [references, setReferences] = useState<ComposerReference[]>([]);
  const [attachments, setAttachments] = useState<PromptAttachment[]>([]);
  prompt = value;
  return (
    <div style={{ marginTop: 400, width: 400 }}>
      <AgentComposer
        prompt={value}
        onPromptChange={setValue}
        attachments={attachments}
        onAddFiles={(files) => setAttachments(files.flatMap((file) => toPromptAttachment(file) ?? []))}
        onRemoveAttachment={() => setAttachments([])}
        onSubmit={onSubmit}
        onStop={onStop}
        sending={sending}
        placeholder="Write"
        mentions={{
          references,
          offer: () => OFFERED,
          onMention: (one) => setReferences([...references, one]),
        }}
        commands={COMMANDS}
      />
    </div>
  );
}
const box = page.getByRole("textbox", { name: "Write" });
const drawn = () => {
  const surface = new OffscreenCanvas(8, 8);
  // A browser may refuse to encode a canvas that never had a context, even a blank one.
  surface.getContext("2d");
  return surface.convertToBlob();
};
/** Whether the text box is left to take what is pasted. */
function paste(file: File, html = ""): boolean {
  const clipboardData = new DataTransfer();
  clipboardData.items.add(file);
  clipboardData.setData("text/plain", file.name);
  clipboardData.setData("text/html", html);
  // dispatchEvent gives false once a handler has called preventDefault, which works only on a
  // cancelable event. An event made by hand inserts no text itself, so this answer is what tells
  // whether the composer took the paste.
  return box.element().dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
}
const send = page.getByRole("button", { name: "发送" });

test("@ and / offer what can be named; Enter takes only what the user went to, and sends nothing meanwhile", async () => {
  await render(<Owner />);
  await box.click();
  await userEvent.keyboard("me@");
  expect(document.querySelector("[data-slot=anchored-popover]")).toBeNull();
  // Nothing is highlighted yet, so this Enter neither picks nor sends, and the list stays open.
  await userEvent.keyboard(" @te{Enter}");
  await expect.element(page.getByText("Note b")).toBeVisible();
  // From no highlight, ArrowUp goes to the last entry, b, and Enter puts in its label, Text 2. Tab
  // takes a highlighted entry just as Enter does.
  await userEvent.keyboard("{ArrowUp}{Enter}or /fi{ArrowDown}{Tab}");
  expect(prompt).toBe("me@ @Text 2 or /film ");
  expect(onSubmit).not.toHaveBeenCalled();
  expect([...document.querySelectorAll("[data-agent-token]")].map(({ textContent }) => textContent)).toEqual([
    "@Text 2",
    "/film",
  ]);
  // One press takes the whole command away, not just the blank behind it.
  await userEvent.keyboard("{Backspace}");
  expect(prompt.trimEnd()).toBe("me@ @Text 2 or");
  await userEvent.keyboard("{Enter}");
  expect(onSubmit).toHaveBeenCalledOnce();
});

test("what is typed behind / is marked; the list that its button opens stays as it is until something is chosen", async () => {
  await render(<Owner />);
  await box.click();
  await userEvent.keyboard("/fi");
  const option = page.getByRole("listbox", { name: "选择 Skill" }).getByRole("option");
  await expect.element(option).toHaveAttribute("aria-selected", "false");
  const marks = () => [...option.element().querySelectorAll("mark")].map(({ textContent }) => textContent);
  // The name film gives the first mark, Film and fish in the description the other two: matching
  // ignores case, and the marked text keeps its own.
  expect(marks()).toEqual(["fi", "Fi", "fi"]);
  await userEvent.keyboard("{ArrowDown}");
  await expect.element(option).toHaveAttribute("aria-selected", "true");
  await expect.element(box).toHaveAttribute("aria-activedescendant", option.element().id);
  await userEvent.keyboard("{Escape}{Backspace}{Backspace}{Backspace}");

  // A second press takes the focus from the text for a moment.
  for (let press = 0; press < 2; press += 1) await page.getByRole("button", { name: "选择 Skill" }).click();
  // Leaves time for a late reaction to the lost focus, which could still close the list.
  await new Promise((resolve) => setTimeout(resolve, 200));
  // The command has no x in its name or description, so the option would be gone if typing
  // narrowed this list.
  await userEvent.keyboard("see /x");
  await expect.element(option).toBeVisible();
  await userEvent.keyboard("{ArrowDown}{Enter}");
  // The choice goes in at the caret and leaves /x standing, whereas a choice from the list that
  // typing opens replaces what was typed.
  expect(prompt).toBe("see /x/film ");
  await userEvent.keyboard("@t");
  await expect.element(page.getByText("Note a")).toBeVisible();
});

test("a pasted picture goes along, alone if need be; blanks alone don't", async () => {
  await render(<Owner />);
  await box.click();
  await userEvent.keyboard("  {Enter}");
  await expect.element(send).toBeDisabled();
  // False means the composer took the file: markup that holds nothing but the picture doesn't
  // count as copied text.
  expect(paste(new File([await drawn()], "photo.png", { type: "image/png" }), "<img src='photo.png'>")).toBe(false);
  await expect.element(page.getByTitle("photo.png")).toBeVisible();
  await userEvent.keyboard("{Enter}");
  // One call in all, so the earlier Enter on two blanks sent nothing.
  expect(onSubmit).toHaveBeenCalledOnce();
});

test("copied text is no picture, though one of it comes along; a picture that can't be shown isn't taken", async () => {
  await render(<Owner />);
  await box.click();
  expect(paste(new File([await drawn()], "image.png", { type: "image/png" }), "<b>Age</b>")).toBe(true);
  expect(page.getByRole("listitem").elements()).toEqual([]);
  // The page would show the part of it that is there.
  paste(new File([(await drawn()).slice(0, -20)], "half.png", { type: "image/png" }));
  await expect.poll(() => toast.getToasts()).toMatchObject([{ title: expect.stringContaining("half.png") }]);
  expect(page.getByRole("listitem").elements()).toEqual([]);
});

test("while a prompt is worked on nothing can be typed; afterwards the user goes on where he was", async () => {
  const screen = await render(<Owner />);
  await box.click();
  await userEvent.keyboard("one");
  await screen.rerender(<Owner sending />);
  await userEvent.keyboard("two{Enter}");
  expect(prompt).toBe("one");
  expect(onSubmit).not.toHaveBeenCalled();
  await screen.rerender(<Owner />);
  // No click comes before this: the focus and the caret behind "one" have to come back by
  // themselves.
  await userEvent.keyboard(" three");
  expect(prompt).toBe("one three");

  await screen.rerender(<Owner sending />);
  await page.getByRole("button", { name: "停止" }).click();
  await screen.rerender(<Owner />);
  await userEvent.keyboard(" four");
  expect(prompt).toBe("one three four");
});

test("a double click sends, and doesn't stop what it has sent", async () => {
  const screen = await render(<Owner />);
  // Sending starts within the first click, so the second half of the double click falls on the
  // stop button that has taken the place of send.
  onSubmit.mockImplementationOnce(() => screen.rerender(<Owner sending />));
  await box.click();
  await userEvent.keyboard("go");
  await userEvent.dblClick(send);
  const stop = page.getByRole("button", { name: "停止" });
  await expect.element(stop).toBeVisible();
  expect([onSubmit.mock.calls.length, onStop.mock.calls.length]).toEqual([1, 0]);
  await stop.click();
  expect(onStop).toHaveBeenCalledOnce();
});
