/*
 * Gives the model a tool that asks the user a form of questions and returns the answers as text.
 * What the model sends is first filled in to complete questions, then shown through the form of
 * the UI, which is awaited. The answers are matched to their questions by id, cleaned up and
 * written out as one line each. The model reads those lines, while the details carry the same
 * answers as data.
 */
import type { ExtensionFactory } from "@earendil-works/pi-coding-agent";
import type { TSchema } from "typebox";
import { FORM_SKIPPED, type UserInputQuestion } from "#lib/agent/requests.ts";
import type { AgentFormAnswer } from "#lib/desktop/agent.ts";
import type { AgentUIContext, ToolSummary } from "../types.ts";

export const ASK_USER_TOOL_SUMMARY = {
  name: "ask_user_question",
  label: "Ask User",
  promptSnippet: "需要用户选择、补充需求或确认方向时，通过交互式问题表单提问；支持单选、多选和文本输入。",
} as const satisfies ToolSummary;

const text = (description: string) => ({ type: "string", description });
/**
 * The preset only tells the model what to expect. The value that takes effect is set in
 * toQuestion, so the two have to agree.
 */
const flag = (description: string, preset: boolean) => ({ type: "boolean", description, default: preset });
/**
 * Must fit AskArguments, because execute casts its params to that type without a check of its own.
 */
const PARAMETERS: TSchema = {
  type: "object",
  required: ["questions"],
  properties: {
    title: text("Heading of the form"),
    description: text("What the questions are for"),
    questions: {
      type: "array",
      minItems: 1,
      items: {
        type: "object",
        required: ["id", "type", "prompt"],
        properties: {
          id: { ...text("Differs from those of the other questions"), minLength: 1 },
          type: {
            type: "string",
            enum: ["radio", "checkbox", "text"],
            description: "One choice, several, or own words",
          },
          prompt: text("The question as the user reads it"),
          label: text("Its short name; stands before the answer"),
          options: {
            type: "array",
            description: "For radio and checkbox",
            items: {
              type: "object",
              required: ["label"],
              properties: {
                value: text("Given back when chosen; the label without it"),
                label: text("Shown"),
                description: text("Shown below"),
              },
            },
          },
          allowOther: flag("The user may answer in own words instead", true),
          allowComment: flag("The user may add a comment", false),
          required: flag("Can't be left open", false),
          placeholder: text("For text"),
          default: {
            anyOf: [{ type: "string" }, { type: "array", items: { type: "string" } }],
            description: "Chosen or written from the start: a value, for checkbox a list",
          },
        },
      },
    },
  },
};

type AskedOption = { value?: string; label: string; description?: string };
/**
 * Only id, type and prompt are certain. The rest may be missing until toQuestion has run.
 */
type AskedQuestion = Pick<UserInputQuestion, "id" | "type" | "prompt"> &
  Partial<Omit<UserInputQuestion, "options">> & { options?: AskedOption[] };
interface AskArguments {
  title?: string;
  description?: string;
  questions: AskedQuestion[];
}

/**
 * The value is a list for checkbox and a single string otherwise. A question left open still gets
 * an entry, with "" or an empty list.
 */
export interface QuestionAnswer {
  id: string;
  type: UserInputQuestion["type"];
  value: string | string[];
  /**
   * True for each text question, even an empty one. For the others it means that "Other" was taken
   * and, for radio, that no option was chosen.
   */
  wasCustom: boolean;
  /** The user took "Other" and wrote nothing: the question itself was not clear. */
  needsRephrase?: true;
  comment?: string;
}

export const createQuestionExtension =
  (ui: Pick<AgentUIContext, "form">): ExtensionFactory =>
  (pi) =>
    pi.registerTool({
      ...ASK_USER_TOOL_SUMMARY,
      description:
        "Asks the user one form of questions in the panel and waits for the answers. Put what belongs together into one call.",
      parameters: PARAMETERS,
      // Calls of one turn run at once otherwise, and the user sees several forms.
      executionMode: "sequential",
      async execute(_id, params, signal) {
        const { title, description, questions: asked } = params as AskArguments;
        const questions = asked.map(toQuestion);
        // Answers find their question by id, so two questions with the id "a" would both get the
        // same answer. This throws before the user sees anything.
        if (new Set(questions.map(({ id }) => id)).size < questions.length) {
          throw new Error("Each question needs an id of its own.");
        }
        const form = { ...(title ? { title } : {}), ...(description ? { description } : {}), questions };
        const given = await ui.form(form, signal);
        const answers = given ? toAnswers(questions, given) : [];
        // An empty list still counts as given, and each question then reads "(no answer)". Only
        // without a list does the signal tell an aborted form from a skipped one.
        const result = given ? describeAnswers(questions, answers) : signal?.aborted ? "Form aborted" : FORM_SKIPPED;
        return {
          content: [{ type: "text", text: result }],
          details: { title, questions, answers, cancelled: !given },
        };
      },
    });

/**
 * An option without a value, or with an empty one, takes its label. Of options with equal values
 * the first stays: { label: "A" } and { value: "A", label: "B" } leave only the first, since an
 * answer carries just the value and couldn't tell them apart. The presets stand before the spread,
 * so what the model sent wins over them.
 */
function toQuestion({ options = [], ...question }: AskedQuestion): UserInputQuestion {
  const choices = options.map(({ value, ...option }) => ({ ...option, value: value || option.label }));
  return {
    allowComment: false,
    required: false,
    ...question,
    label: question.label || question.prompt,
    options: choices.filter(({ value }, index) => choices.findIndex((one) => one.value === value) === index),
    // Without a choice nothing else could be answered.
    allowOther: choices.length === 0 || (question.allowOther ?? true),
  };
}

export const toAnswers = (
  questions: readonly UserInputQuestion[],
  given: readonly AgentFormAnswer[],
): QuestionAnswer[] =>
  questions.map((question) => {
    // If a question was answered twice, the later answer counts.
    const answer = given.findLast(({ questionId }) => questionId === question.id);
    const comment = answer?.comment?.trim();
    return { id: question.id, type: question.type, ...readAnswer(question, answer), ...(comment ? { comment } : {}) };
  });

/**
 * Without an answer the defaults apply: no values and no own text.
 */
function readAnswer(
  { type, options }: UserInputQuestion,
  { values = [], customText }: Partial<AgentFormAnswer> = {},
): Pick<QuestionAnswer, "value" | "wasCustom" | "needsRephrase"> {
  if (type === "text") return { value: values[0]?.trim() ?? "", wasCustom: true };
  // Values that no option has are dropped.
  const chosen = values.filter((value) => options.some((option) => option.value === value));
  // Undefined means that "Other" wasn't taken; "" means that it was, but left blank. Text of
  // nothing but spaces becomes "" too, and so asks for a rephrasing.
  const own = customText?.trim();
  const custom = { wasCustom: own !== undefined, ...(own === "" ? { needsRephrase: true as const } : {}) };
  // Own words join the chosen options: values ["a"] with the text "b" give ["a", "b"].
  if (type === "checkbox") return { value: [...chosen, ...(own ? [own] : [])], ...custom };
  // For radio a chosen option wins, and any own text is dropped along with its flag.
  return chosen[0] === undefined ? { value: own ?? "", ...custom } : { value: chosen[0], wasCustom: false };
}

/**
 * A question labelled "Size" with the value ["S", "M"] and the comment "soon" becomes "Size: S, M
 * (comment: soon)".
 */
function describeAnswers(questions: readonly UserInputQuestion[], answers: readonly QuestionAnswer[]): string {
  const lines = answers.map(({ id, value, needsRephrase, comment }) => {
    // Makes a single string and a list alike, and drops empty strings so that they leave no stray
    // comma.
    const said = [value].flat().filter(Boolean).join(", ");
    const answer = [said, needsRephrase ? "(asks you to rephrase the question)" : ""].filter(Boolean).join(" ");
    const label = questions.find((question) => question.id === id)?.label || id;
    return `${label}: ${answer || "(no answer)"}${comment ? ` (comment: ${comment})` : ""}`;
  });
  const note = "Note: rephrase or split the flagged question(s) instead of asking again as written.";
  // The note follows after a blank line, and only if at least one answer is flagged.
  return [...lines, ...(answers.some(({ needsRephrase }) => needsRephrase) ? ["", note] : [])].join("\n");
}
