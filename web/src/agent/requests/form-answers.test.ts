/*
 * Checks the way from a question's defaults to the answer that is sent. `firstDraft` makes a
 * draft, `choose` and `chooseOther` return changed copies of it, and `isAnswered` and `toAnswer`
 * read it.
 */
import { expect, test } from "vitest";
import type { UserInputQuestion } from "../../lib/agent/requests.ts";
import { choose, chooseOther, firstDraft, isAnswered, toAnswer } from "./form-answers.ts";

/**
 * `more` is spread last, so it wins over these values.
 */
const question = (type: UserInputQuestion["type"], more: Partial<UserInputQuestion> = {}): UserInputQuestion => ({
  id: "q",
  type,
  prompt: "",
  label: "",
  options: ["a", "b"].map((value) => ({ value, label: value })),
  allowOther: true,
  allowComment: true,
  required: true,
  ...more,
});

test("a form begins with those defaults that are options", () => {
  const selected = (type: "radio" | "checkbox", preset: string | string[]) =>
    firstDraft(question(type, { default: preset })).selected;
  // "x" is no option and is dropped. A checkbox takes its defaults from an array only, so the bare
  // "a" chooses nothing.
  expect([
    selected("checkbox", ["b", "x"]),
    selected("radio", "a"),
    selected("radio", "x"),
    selected("checkbox", "a"),
  ]).toEqual([["b"], ["a"], [], []]);
  expect(firstDraft(question("text", { default: "hi" })).text).toBe("hi");
});

test("of one choice the last counts, of several all in their order; Other counts without a word", () => {
  const radio = question("radio");
  // For a radio, Other clears "a"; choosing "b" later clears Other, so `customText` is left out.
  const other = chooseOther(radio, choose(radio, firstDraft(radio), "a"));
  expect(isAnswered(radio, firstDraft(radio))).toBe(false);
  expect(isAnswered(radio, other)).toBe(true);
  expect(toAnswer(radio, other)).toEqual({ questionId: "q", values: [], customText: "" });
  expect(toAnswer(radio, choose(radio, other, "b"))).toEqual({ questionId: "q", values: ["b"] });

  const checkbox = question("checkbox");
  // "b" is chosen first and stays first, though "a" comes first among the options.
  const both = ["b", "a"].reduce((draft, value) => choose(checkbox, draft, value), firstDraft(checkbox));
  // The comment is trimmed, the text of Other is sent as typed.
  expect(toAnswer(checkbox, { ...chooseOther(checkbox, both), customText: " c ", comment: " well " })).toEqual({
    questionId: "q",
    values: ["b", "a"],
    customText: " c ",
    comment: "well",
  });
  // Choosing a chosen checkbox option again takes it out.
  expect(choose(checkbox, both, "b").selected).toEqual(["a"]);
});

test("a text of blanks is no answer", () => {
  const text = question("text");
  const blank = { ...firstDraft(text), text: " \n" };
  expect([isAnswered(text, blank), toAnswer(text, blank).values]).toEqual([false, []]);
});
