/**
 * They turn the direction of reading, or aren't seen at all: another command would run than is shown. The mark after an
 * emoji that gives it its colours does neither.
 */
const UNSEEN = /(?![ \t\n]|(?<=\p{Extended_Pictographic})\uFE0F)[\p{C}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]/gu;

const nameOf = (character: string): string =>
  `[U+${character.codePointAt(0)?.toString(16).toUpperCase().padStart(4, "0")}]`;

/** A text as it really is, every character in its place. */
export const exactText = (text: string): string => text.replace(UNSEEN, nameOf);
