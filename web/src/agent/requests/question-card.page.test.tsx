/*
 * Checks that what was filled into a `QuestionCard` outlives the card and belongs to one request.
 * The card is filled and unmounted, then mounted again with the same `requestId` and at last with
 * another.
 */
import { expect, test } from "vitest";
import { render } from "vitest-browser-react";
import type { UserInputQuestion, UserInputRequest } from "../../lib/agent/requests.ts";
import { QuestionCard } from "./question-card.tsx";

const question = (id: string, type: UserInputQuestion["type"]): UserInputQuestion => ({
  id,
  type,
  prompt: id,
  label: id,
  options: type === "text" ? [] : [{ value: "warm", label: "Warm" }],
  allowOther: false,
  allowComment: false,
  required: true,
});
/**
 * The question ids are the same in each form, so a draft kept by question id alone would turn up
 * in the wrong request.
 */
const form = (requestId: string): UserInputRequest => ({
  requestId,
  method: "form",
  questions: [question("Light", "radio"), question("Story", "text")],
});

test("a half answered form waits for the user's return, and another one begins anew", async () => {
  const draw = (requestId: string) => <QuestionCard request={form(requestId)} onAnswer={async () => true} />;
  const first = await render(draw("one"));
  await first.getByRole("radio", { name: "Warm" }).click();
  await first.getByRole("textbox", { name: "Story" }).fill("A lantern");
  await first.unmount();

  // Unmounting has dropped the component's own state, so these values have to come from outside
  // the card.
  const again = await render(draw("one"));
  await expect.element(again.getByRole("radio", { name: "Warm" })).toBeChecked();
  await expect.element(again.getByRole("textbox", { name: "Story" })).toHaveValue("A lantern");
  await again.unmount();

  const other = await render(draw("two"));
  await expect.element(other.getByRole("radio", { name: "Warm" })).not.toBeChecked();
  await expect.element(other.getByRole("textbox", { name: "Story" })).toHaveValue("");
});
