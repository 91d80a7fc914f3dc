import { useConversationStore } from "../state/conversation-store.ts";

const CALL = /^\/skill-creator(?=\s|$)/;

/**
 * Tells of each answer to a call of the skill creator, when its run has ended while it was shown. A conversation that
 * is opened again brings none.
 */
export function followSkillDrafts(onAnswer: (texts: string[]) => void): () => void {
  return useConversationStore.subscribe(({ transcript, activity }, before) => {
    const turn = transcript.at(-1);
    const former = before.transcript.at(-1);
    if (!turn || turn === former || turn.id !== former?.id) return;
    const hasEnded = former.completedAt === undefined && turn.completedAt !== undefined;
    // A run that was stopped or has failed ends as well.
    if (!hasEnded || activity !== "agent.pi.completed" || !CALL.test(turn.prompt?.text ?? "")) return;
    onAnswer(turn.items.flatMap((item) => (item.role === "assistant" ? [item.text] : [])));
  });
}
