/** Asks once for all that is wanted within the same moment. */
export function together<Question, Answer>(
  ask: (questions: Question[]) => Promise<readonly Answer[]>,
): (question: Question) => Promise<Answer> {
  let questions: Question[] = [];
  let answers: Promise<readonly Answer[]> | undefined;
  return async (question) => {
    const index = questions.push(question) - 1;
    answers ??= Promise.resolve().then(() => {
      const asked = questions;
      [questions, answers] = [[], undefined];
      return ask(asked);
    });
    return (await answers)[index] as Answer;
  };
}
