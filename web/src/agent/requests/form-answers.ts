import type { UserInputQuestion } from "../../lib/agent/requests.ts";
import type { AgentFormAnswer } from "../../lib/desktop/agent.ts";

/** What the user has answered to a question so far. */
export interface Draft {
  /** The values of the chosen options, in the order in which they were chosen. */
  selected: readonly string[];
  /** "Other" is chosen. */
  custom: boolean;
  customText: string;
  text: string;
  comment: string;
}

export function firstDraft({ type, options, default: preset }: UserInputQuestion): Draft {
  const empty = { selected: [], custom: false, customText: "", text: "", comment: "" };
  if (type === "text") return typeof preset === "string" ? { ...empty, text: preset } : empty;
  const wanted = type === "checkbox" && Array.isArray(preset) ? preset : type === "radio" ? [preset] : [];
  const selected = wanted.filter((one) => one !== undefined && options.some(({ value }) => value === one)) as string[];
  return { ...empty, selected };
}

export function choose({ type }: UserInputQuestion, draft: Draft, value: string): Draft {
  if (type === "radio") return { ...draft, selected: [value], custom: false };
  const { selected } = draft;
  const isChosen = selected.includes(value);
  return { ...draft, selected: isChosen ? selected.filter((one) => one !== value) : [...selected, value] };
}

export const chooseOther = ({ type }: UserInputQuestion, draft: Draft): Draft => ({
  ...draft,
  custom: !draft.custom,
  selected: type === "radio" ? [] : draft.selected,
});

/** "Other" counts without a text too: it asks for the question to be put in another way. */
export const isAnswered = ({ type, required }: UserInputQuestion, { text, selected, custom }: Draft): boolean =>
  !required || (type === "text" ? text.trim() !== "" : custom || selected.length > 0);

export function toAnswer({ id, type }: UserInputQuestion, draft: Draft): AgentFormAnswer {
  const text = draft.text.trim();
  const comment = draft.comment.trim();
  return {
    questionId: id,
    values: type === "text" ? (text ? [text] : []) : [...draft.selected],
    ...(type !== "text" && draft.custom && { customText: draft.customText }),
    ...(comment && { comment }),
  };
}
