/*
 * Runs the mention field in a real browser with one reference and types into it as a user would.
 * It checks that a chosen name replaces the typed query by the position remembered for it, with
 * the keyboard and with the pointer.
 */
import { useRef, useState } from "react";
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import type { ComposerReference } from "../../../project/graph/references.ts";
import { MentionTextarea } from "./mention-textarea.tsx";

const HARBOUR: ComposerReference = {
  ...{ id: "h", nodeId: "h", kind: "image", label: "Image 1", title: "harbour", active: true },
};

/**
 * The field is controlled, so its text has to be held and passed back for an edit to appear.
 */
function Note() {
  const field = useRef<HTMLTextAreaElement>(null);
  const [text, setText] = useState("");
  return <MentionTextarea ref={field} value={text} references={[HARBOUR]} onChange={setText} />;
}

test("a name takes the place of what was typed for it, also after the caret has gone elsewhere", async () => {
  const screen = await render(<Note />);
  const field = screen.getByRole("textbox");
  await field.click();
  // The query matches the title "harbour", but what gets inserted is the label.
  await userEvent.keyboard("see @harb");
  await expect.element(page.getByRole("dialog", { name: "mention candidates" })).toBeVisible();
  // Home moves the caret to the start before the choice. The name must still replace the text from
  // index 4.
  await userEvent.keyboard("{Home}{Enter}");
  await expect.element(field).toHaveValue("see Image 1 ");
  await userEvent.keyboard("now{Control>}{Home}{/Control}@");
  await page.getByRole("button", { name: "Image 1" }).click();
  await expect.element(field).toHaveValue("Image 1 see Image 1 now");
  // The click went to a button outside the field, so focus has to be given back.
  await expect.element(field).toHaveFocus();
});
