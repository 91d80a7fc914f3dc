const TAG = String.raw`<\s*tool_call\s*>`;
const CALL = new RegExp(
  String.raw`${TAG}\s*([a-z_][\w:.-]*)\s*([\s\S]*?)(?:<\s*\/\s*tool_call\s*>|(?=${TAG})|$)`,
  "gi",
);
const FOREIGN_END = /\]\s*minimax\s*\[/i;

/** Some models write their tool calls into the text. Gives the calls, and the text without them. */
export function extractRawToolCalls(text: string): { text: string; calls: { name: string; input: string }[] } {
  if (!text.includes("<")) return { text, calls: [] };
  const calls = [...text.matchAll(CALL)].map(([, name = "", input = ""]) => ({
    name,
    input: (input.split(FOREIGN_END)[0] ?? "").trim(),
  }));
  return { text: calls.length > 0 ? text.replace(CALL, "").trim() : text, calls };
}
