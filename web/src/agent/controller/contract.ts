import type { MentionedNode } from "../../lib/agent/prompt-lists.ts";
import type {
  AgentApprovalDecision,
  AgentApprovalMode,
  AgentSessionEntry,
  AgentUserInputResponse,
} from "../../lib/desktop/agent.ts";
import type { PromptAttachment } from "../state/panel-store.ts";

export interface OutgoingPrompt {
  text: string;
  attachments?: readonly PromptAttachment[];
  /** The nodes that the markers in the text stand for. */
  mentions?: readonly MentionedNode[];
}

/**
 * All that the panel does with the agent. Nothing here rejects: what fails stands in the conversation, in its `error`
 * or in a notice.
 */
export interface AgentController {
  /** Loads what the next prompt needs: for the moment in which the user turns to the composer. */
  prepare(): void;
  /** Answers once the prompt is on its way. What can't be sent comes back as the canvas's draft (`takeHanded`). */
  send(prompt: OutgoingPrompt): Promise<boolean>;
  /** Ends the run of the conversation in the panel. */
  stop(): Promise<void>;
  newSession(): Promise<void>;
  /** Shows another conversation of the same canvas. */
  continueSession(sessionId: string): Promise<void>;
  closeSession(sessionId: string): Promise<void>;
  /** Ends the run of any conversation. */
  abortSession(sessionId: string): Promise<void>;
  setApprovalMode(mode: AgentApprovalMode): Promise<void>;
  /** Answers a pending approval of the conversation in the panel. */
  decide(requestId: string, decision: AgentApprovalDecision): Promise<void>;
  /** Answers a pending question; false when it can be answered again. */
  answer(requestId: string, response: AgentUserInputResponse): Promise<boolean>;
  /**
   * The stored conversation, for a look without opening it; with the `entryId` of a summary the messages that this
   * stands for. Unlike the others it rejects.
   */
  readEntries(sessionId: string, summaryId?: string): Promise<AgentSessionEntry[]>;
}
