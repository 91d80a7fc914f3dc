/*
 * Shows one request of the agent by its `method`: a message to confirm, a text to write, a list to
 * choose from or a form. The answer so far comes from `useAnswerDraft`, as `value` for a single
 * one and as `form` for a form, while `isSending` is the card's own. Skipping and answering both
 * go through `send`, which disables the fields until `onAnswer` tells whether the answer arrived.
 */
import { MessageCircleQuestion } from "lucide-react";
import { useState } from "react";
import type { UserInputRequest } from "../../lib/agent/requests.ts";
import type { AgentUserInputResponse } from "../../lib/desktop/agent.ts";
import { Button } from "../../ui/controls/button.tsx";
import { Textarea } from "../../ui/controls/textarea.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { useAnswerDraft } from "./answer-drafts.ts";
import { ChoiceButton } from "./choice-button.tsx";
import { isAnswered, toAnswer } from "./form-answers.ts";
import { QuestionField } from "./question-form.tsx";
import { RequestCard } from "./request-card.tsx";

/** A question of the agent. Give it another `key` for another request. */
export function QuestionCard({
  request,
  onAnswer,
}: {
  request: UserInputRequest;
  /** False when the answer did not arrive: it can be given again. */
  onAnswer: (response: AgentUserInputResponse) => Promise<boolean>;
}) {
  const { t } = useTranslation();
  // `setValue` serves the input and the select; `setField` replaces the draft of one form
  // question, found by its index.
  const { value, form, setValue, setField } = useAnswerDraft(request);
  const [isSending, setIsSending] = useState(false);
  // After a true, `isSending` stays set, so a card that is still in view can't send again. Only a
  // false sets it back, so a failure has to come as false and not as a rejection.
  const send = async (response: AgentUserInputResponse) => {
    setIsSending(true);
    // What arrived takes the card away.
    if (!(await onAnswer(response))) setIsSending(false);
  };
  // A select waits for a choice. In a form only required questions hold the button back, and
  // `every` is true for an empty list.
  const isReady =
    request.method === "select" ? value !== "" : form.every(({ question, draft }) => isAnswered(question, draft));
  // Built at the click. A form gives one answer for each question, in the form's order, also for
  // those left empty: an optional text without words is sent with `values: []`.
  const response = (): AgentUserInputResponse => {
    if (request.method === "form") {
      return { answers: form.map(({ question, draft }) => toAnswer(question, draft)) };
    }
    // There is no `confirmed: false`: who doesn't confirm skips, which sends `cancelled`.
    return request.method === "confirm" ? { confirmed: true } : { value };
  };
  // Skipping needs no finished answer, so it doesn't look at `isReady`. In a select the option's
  // string is key, label and value at once, so the options have to differ.
  return (
    <RequestCard
      icon={MessageCircleQuestion}
      title={request.title ?? t("agent.userInput.formTitle")}
      footer={
        <>
          <Button size="sm" variant="ghost" disabled={isSending} onClick={() => void send({ cancelled: true })}>
            {t("agent.userInput.skip")}
          </Button>
          <Button size="sm" disabled={!isReady} loading={isSending} onClick={() => void send(response())}>
            {t(request.method === "confirm" ? "agent.userInput.confirm" : "agent.userInput.continue")}
          </Button>
        </>
      }
    >
      {request.method === "confirm" && request.message && (
        <p className="select-text whitespace-pre-wrap break-words text-muted-foreground">{request.message}</p>
      )}
      {request.method === "input" && (
        <Textarea
          autoFocus
          rows={3}
          className="text-[13px] md:text-[13px]"
          aria-label={request.title}
          placeholder={request.placeholder}
          disabled={isSending}
          value={value}
          onChange={({ target }) => setValue(target.value)}
        />
      )}
      {request.method === "select" && (
        <div role="radiogroup" aria-label={request.title} className="flex flex-col gap-1.5">
          {request.options.map((option, index) => (
            <ChoiceButton
              key={option}
              type="radio"
              index={index}
              label={option}
              checked={option === value}
              disabled={isSending}
              onClick={() => setValue(option)}
            />
          ))}
        </div>
      )}
      {request.method === "form" && (
        <>
          {request.description && (
            <p className="whitespace-pre-wrap break-words text-muted-foreground">{request.description}</p>
          )}
          <div className="flex flex-col gap-4">
            {form.map(({ question, draft }, index) => (
              <QuestionField
                key={question.id}
                question={question}
                draft={draft}
                disabled={isSending}
                onChange={(next) => setField(index, next)}
              />
            ))}
          </div>
        </>
      )}
    </RequestCard>
  );
}
