import { create } from "zustand";
import type { UserInputRequest } from "../../lib/agent/requests.ts";
import { useAgentSessionsStore } from "../state/sessions-store.ts";
import { type Draft, firstDraft } from "./form-answers.ts";

interface AnswerDraft {
  /** The words or the option for a single question. */
  value: string;
  /** For each question of a form. */
  form: readonly Draft[];
}

/** By request, so that what is half answered waits there for the user's return from another canvas. */
const useDrafts = create<Readonly<Record<string, AnswerDraft>>>(() => ({}));

const isPending = (id: string): boolean =>
  Object.values(useAgentSessionsStore.getState().pending).some(({ questions }) =>
    questions.some(({ requestId }) => requestId === id),
  );

/** What the user has answered to a request so far. */
export function useAnswerDraft(request: UserInputRequest) {
  const { requestId } = request;
  const questions = request.method === "form" ? request.questions : [];
  const first = { value: "", form: questions.map(firstDraft) };
  const { value, form } = useDrafts((drafts) => drafts[requestId]) ?? first;
  const change = (update: (draft: AnswerDraft) => Partial<AnswerDraft>) =>
    useDrafts.setState((drafts) => {
      const others = Object.entries(drafts).filter(([id]) => isPending(id));
      const now = drafts[requestId] ?? first;
      return { ...Object.fromEntries(others), [requestId]: { ...now, ...update(now) } };
    }, true);
  return {
    value,
    form: questions.map((question, index) => ({ question, draft: form[index] ?? firstDraft(question) })),
    setValue: (next: string) => change(() => ({ value: next })),
    setField: (index: number, field: Draft) => change(({ form: all }) => ({ form: all.with(index, field) })),
  };
}
