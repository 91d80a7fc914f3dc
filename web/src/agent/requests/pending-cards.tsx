import type { AgentController } from "../controller/contract.ts";
import type { PendingRequests } from "../state/sessions-store.ts";
import { ApprovalCard } from "./approval-card.tsx";
import { QuestionCard } from "./question-card.tsx";

/** All that the conversation in the panel waits for. */
export const PendingCards = ({
  requests: { approvals, questions },
  controller,
  onAnswered,
}: {
  requests: PendingRequests;
  controller: Pick<AgentController, "decide" | "answer">;
  /** A card goes with its answer, and the focus with it: on the canvas, Backspace would delete what is selected. */
  onAnswered: () => void;
}) => (
  <>
    {approvals.map((approval) => (
      <ApprovalCard
        key={approval.requestId}
        approval={approval}
        onDecide={(decision) => {
          onAnswered();
          void controller.decide(approval.requestId, decision);
        }}
      />
    ))}
    {questions.map((request) => (
      <QuestionCard
        key={request.requestId}
        request={request}
        onAnswer={(response) => {
          onAnswered();
          return controller.answer(request.requestId, response);
        }}
      />
    ))}
  </>
);
