/*
 * Draws one question of a form: its prompt, a text field or a list of options, and a field for a
 * comment if that is allowed. Nothing is kept here: each input makes a new draft from the given
 * one and hands it to `onChange`, and the change shows once the parent passes that draft back. The
 * rules of choosing are left to `choose` and `chooseOther`.
 */
import type { UserInputQuestion } from "../../lib/agent/requests.ts";
import { Textarea } from "../../ui/controls/textarea.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { ChoiceButton } from "./choice-button.tsx";
import { choose, chooseOther, type Draft } from "./form-answers.ts";

interface QuestionFieldProps {
  question: UserInputQuestion;
  draft: Draft;
  disabled: boolean;
  /**
   * Gets the whole next draft, not only what changed, so the parent can put it in place of the old
   * one.
   */
  onChange: (draft: Draft) => void;
}

/**
 * The star only marks a required question; `isAnswered` is what holds the form back.
 */
export function QuestionField({ question, draft, disabled, onChange }: QuestionFieldProps) {
  const { t } = useTranslation();
  const { prompt, required, type, placeholder, allowComment } = question;
  return (
    <div className="flex flex-col gap-1.5">
      <p className="break-words">
        {prompt}
        {required && (
          <span className="ml-0.5 text-danger" title={t("agent.userInput.required")}>
            *
          </span>
        )}
      </p>
      {type === "text" ? (
        <Textarea
          rows={3}
          className="text-[13px] md:text-[13px]"
          aria-label={prompt}
          placeholder={placeholder}
          disabled={disabled}
          value={draft.text}
          onChange={({ target }) => onChange({ ...draft, text: target.value })}
        />
      ) : (
        <Choices question={question} draft={draft} disabled={disabled} onChange={onChange} />
      )}
      {allowComment && (
        <Textarea
          rows={2}
          className="min-h-9 text-[13px] md:text-[13px]"
          aria-label={t("agent.userInput.comment")}
          placeholder={t("agent.userInput.commentPlaceholder")}
          disabled={disabled}
          value={draft.comment}
          onChange={({ target }) => onChange({ ...draft, comment: target.value })}
        />
      )}
    </div>
  );
}

/**
 * Other comes after the options and takes the next letter: with two options its index is 2, a "C".
 * Its text field is there while `draft.custom` is set. Choosing a radio option hides the field but
 * leaves `customText` in the draft, so the words are back when Other is chosen again.
 */
function Choices({ question, draft, disabled, onChange }: QuestionFieldProps) {
  const { t } = useTranslation();
  // `value` is the key and also what `selected` holds, so two options with the same value would be
  // checked together.
  const { prompt, options, allowOther } = question;
  // Whatever isn't a radio is drawn as a checkbox, in step with `choose`, which singles out the
  // radio too.
  const type = question.type === "radio" ? "radio" : "checkbox";
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: both roles take a name.
    <div role={type === "radio" ? "radiogroup" : "group"} aria-label={prompt} className="flex flex-col gap-1.5">
      {options.map(({ value, label, description }, index) => (
        <ChoiceButton
          key={value}
          type={type}
          index={index}
          label={label}
          description={description}
          checked={draft.selected.includes(value)}
          disabled={disabled}
          onClick={() => onChange(choose(question, draft, value))}
        />
      ))}
      {allowOther && (
        <ChoiceButton
          type={type}
          index={options.length}
          label={t("agent.userInput.other")}
          checked={draft.custom}
          disabled={disabled}
          onClick={() => onChange(chooseOther(question, draft))}
        />
      )}
      {draft.custom && (
        <Textarea
          autoFocus
          rows={2}
          className="min-h-9 text-[13px] md:text-[13px]"
          aria-label={t("agent.userInput.other")}
          placeholder={t("agent.userInput.otherPlaceholder")}
          disabled={disabled}
          value={draft.customText}
          onChange={({ target }) => onChange({ ...draft, customText: target.value })}
        />
      )}
    </div>
  );
}
