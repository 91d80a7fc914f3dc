import type { ComposerReference } from "./references.ts";

export const escapeRegExp = (text: string): string => text.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");

export interface MentionQuery {
  /** Where the "@" stands. */
  start: number;
  query: string;
}

/** The "@" that is being typed at the caret. One right after a letter belongs to an address, not to a mention. */
export function findMentionQuery(text: string, caret: number): MentionQuery | null {
  const typed = /(?:^|\s)@([^\s@]*)$/.exec(text.slice(0, caret))?.[1];
  return typed === undefined ? null : { start: caret - typed.length - 1, query: typed };
}

/** Longest first, so that "Image 10" is never taken for "Image 1". */
export const mentionLabels = (references: readonly Pick<ComposerReference, "label" | "active">[]): string[] =>
  [...new Set(references.flatMap(({ active, label }) => (active && label ? label : [])))].sort(
    (a, b) => b.length - a.length,
  );

export interface TextEdit {
  value: string;
  caret: number;
}

/** Takes away the whole label beside the caret; nothing when there is none. */
export function removeMentionLabelAt(
  text: string,
  caret: number,
  direction: "backward" | "forward",
  labels: readonly string[],
): TextEdit | null {
  const [before, after] = [text.slice(0, caret), text.slice(caret)];
  if (direction === "forward" && /\S$/.test(before)) return null;
  for (const label of labels) {
    if (!label) continue;
    const name = escapeRegExp(label);
    if (direction === "backward") {
      const found = new RegExp(`(?:^|\\s)(${name}\\s*)$`).exec(before)?.[1];
      if (!found) continue;
      const start = caret - found.length;
      return { value: text.slice(0, start) + after, caret: start };
    }
    const found = new RegExp(`^\\s*${name}(?=\\s|$)`).exec(after)?.[0];
    if (found) return { value: before + after.slice(found.length), caret };
  }
  return null;
}

/** The text in pieces, each either one label or what stands between two. */
export function splitAtLabels(text: string, labels: readonly string[]): { text: string; isLabel: boolean }[] {
  if (labels.length === 0) return [{ text, isLabel: false }];
  return text
    .split(new RegExp(`(${labels.map(escapeRegExp).join("|")})`))
    .map((piece, index) => ({ text: piece, isLabel: index % 2 === 1 }))
    .filter((piece) => piece.text);
}
