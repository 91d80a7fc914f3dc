/*
 * Turns the dialogs that an extension opens into pending requests, and settles each one when its
 * response comes back. A context made for a session asks through the shared requests and waits.
 * Meanwhile respond looks the request up by session and request id, checks that the answer fits
 * the question, and only then finishes it. The rest of the interface is filled with functions that
 * do nothing.
 */
import type { ExtensionUIContext, ExtensionUIDialogOptions } from "@earendil-works/pi-coding-agent";
import type { UserInputDetail, UserInputQuestion } from "#lib/agent/requests.ts";
import type { AgentFormAnswer, AgentUserInputResponse } from "#lib/desktop/agent.ts";
import type { AgentUIContext, BrokerOptions, UserInputBroker } from "../types.ts";
import { createPendingRequests } from "./pending-requests.ts";

/** Brings the questions of extensions to the agent's panel, and the answers back. */
export function createUserInputBroker(options: BrokerOptions): UserInputBroker {
  const requests = createPendingRequests<UserInputDetail, AgentUserInputResponse>(
    "user_input",
    (requestId, detail) => ({ type: "request", request: { ...detail, requestId } }),
    options,
  );
  return {
    createContext(sessionId): AgentUIContext {
      const ask = (detail: UserInputDetail, limits?: ExtensionUIDialogOptions) =>
        requests.ask(sessionId(), detail, limits);
      // A cancelled or missing answer has no value and becomes undefined, while an empty text is
      // passed on as it is.
      const askText = async (detail: UserInputDetail, limits?: ExtensionUIDialogOptions) => {
        const answer = await ask(detail, limits);
        return answer && "value" in answer ? answer.value : undefined;
      };
      const askForText = (title: string, placeholder?: string, limits?: ExtensionUIDialogOptions) =>
        askText({ method: "input", title, ...(placeholder === undefined ? {} : { placeholder }) }, limits);
      return {
        ...WITHOUT_TERMINAL,
        select: (title, choices, limits) => askText({ method: "select", title, options: choices }, limits),
        // Gives false unless a confirmation arrived, so a dialog that was cancelled or ran out
        // counts as a no.
        async confirm(title, message, limits) {
          const answer = await ask({ method: "confirm", title, message }, limits);
          return !!answer && "confirmed" in answer && answer.confirmed;
        },
        input: askForText,
        editor: (title, prefill) => askForText(title, prefill),
        async form(form, signal) {
          // A form is given a bare signal, but ask takes dialog options, so the signal is wrapped,
          // or left out if there is none.
          const answer = await ask({ method: "form", ...form }, signal && { signal });
          return answer && "answers" in answer ? answer.answers : undefined;
        },
      };
    },
    respond(sessionId, requestId, response) {
      const request = requests.find(sessionId, requestId);
      if (!request) return { ok: false, error: "用户输入请求不存在或已结束" };
      // Cancelling fits every kind of question, so it skips the check. A refused answer returns
      // before finish, which leaves the request open for another try.
      const error = "cancelled" in response ? undefined : refusalOf(request.detail, response);
      if (error) return { ok: false, error };
      request.finish(response);
      return { ok: true };
    },
    resend: requests.resend,
    disposeSession: requests.disposeSession,
    dispose: requests.dispose,
  };
}

/**
 * Gives the error text, or undefined if the response fits. For a confirmation only the presence of
 * the field counts, so false is as good an answer as true.
 */
function refusalOf(detail: UserInputDetail, response: AgentUserInputResponse): string | undefined {
  switch (detail.method) {
    case "select":
      return "value" in response && detail.options.includes(response.value) ? undefined : "非法用户选项";
    case "input":
      return "value" in response ? undefined : "非法用户输入";
    case "confirm":
      return "confirmed" in response ? undefined : "非法用户确认";
    case "form": {
      // Only the answers given are checked, so a question left out doesn't make the form fail.
      const fits = "answers" in response && response.answers.every((answer) => isAnswerTo(detail.questions, answer));
      return fits ? undefined : "非法用户表单回答";
    }
  }
}

/**
 * A text takes any values. A radio with options a and b accepts ["a"] and also an empty list, but
 * refuses ["a", "b"] for its length and ["c"] as unknown.
 */
function isAnswerTo(questions: readonly UserInputQuestion[], { questionId, values }: AgentFormAnswer): boolean {
  const question = questions.find(({ id }) => id === questionId);
  if (!question) return false;
  if (question.type === "text") return true;
  if (question.type === "radio" && values.length > 1) return false;
  return values.every((value) => question.options.some((option) => option.value === value));
}

const nothing = () => undefined;
/** The rest of what extensions may ask for is made for a terminal. */
const WITHOUT_TERMINAL: Omit<ExtensionUIContext, "select" | "confirm" | "input" | "editor"> = {
  notify: nothing,
  // Hands back a function instead of undefined, so a caller may call what it got to unsubscribe.
  onTerminalInput: () => nothing,
  setStatus: nothing,
  setWorkingMessage: nothing,
  setWorkingVisible: nothing,
  setWorkingIndicator: nothing,
  setHiddenThinkingLabel: nothing,
  setWidget: nothing,
  setFooter: nothing,
  setHeader: nothing,
  setTitle: nothing,
  // Resolves at once, so an extension that awaits its own component goes on with undefined instead
  // of hanging.
  custom: async <T>() => undefined as T,
  pasteToEditor: nothing,
  setEditorText: nothing,
  getEditorText: () => "",
  addAutocompleteProvider: nothing,
  setEditorComponent: nothing,
  getEditorComponent: nothing,
  theme: {} as ExtensionUIContext["theme"],
  getAllThemes: () => [],
  getTheme: nothing,
  setTheme: () => ({ success: false, error: "This program has no themes for extensions" }),
  getToolsExpanded: () => false,
  setToolsExpanded: nothing,
};
