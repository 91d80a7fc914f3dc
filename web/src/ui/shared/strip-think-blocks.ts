const OPEN = "<think>";

/** Removes a model's thinking from its answer, but never the whole answer. */
export function stripThinkBlocks(text: string): string {
  if (!text.includes(OPEN)) return text;
  const rest = text.replace(/<think>[\s\S]*?<\/think>/g, "");
  const unclosed = rest.indexOf(OPEN);
  if (unclosed < 0) return rest.trim() ? rest : text;
  // An open block that runs over lines may hold the answer itself.
  if (rest.slice(unclosed + OPEN.length).includes("\n")) return text;
  const before = rest.slice(0, unclosed);
  return before.trim() ? before : text;
}
