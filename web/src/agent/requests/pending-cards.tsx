import type { AgentController } from "../controller/contract.ts";
import type { PendingRequests } from "../state/sessions-store.ts";
import { ApprovalCard } from "./approval-card.tsx";
import { QuestionCard } from "./question-card.tsx";

/** All that the conversation in the panel waits for. */
export const PendingCards = ({
  requests: { approvals, questions },
  controller,
}: {
  requests: PendingRequests;
  controller: Pick<AgentController, "decide" | "answer">;
}) => (
  <>
    {approvals.map((approval) => (
      <ApprovalCard
        key={approval.requestId}
        approval={approval}
        onDecide={(decision) => void controller.decide(approval.requestId, decision)}
      />
    ))}
    {questions.map((request) => (
      <QuestionCard
        key={request.requestId}
        request={request}
        onAnswer={(response) => controller.answer(request.requestId, response)}
      />
    ))}
  </>
);
