/*
 * Turns changelog text into releases, compares version strings and gives an entry's type its label
 * and color. Parsing keeps the type word exactly as written, so the two lookups work on raw words
 * and have a fallback for unknown ones. Versions may come with or without a leading "v".
 */
import type { Tag } from "../../ui/controls/tag.tsx";
import { type MessageKey, translate } from "../../ui/i18n/runtime.ts";

export interface ChangelogRelease {
  version: string;
  date: string;
  items: { type: string; content: string }[];
}
type Tone = Parameters<typeof Tag>[0]["tone"];

/** Reads "## version - date" headings, each followed by lines like "+ [type] content". */
export function parseChangelog(text: string): ChangelogRelease[] {
  // Whatever stands before the first heading comes out as the first piece, even when it is empty,
  // and is dropped.
  const pieces = text.split(/^## /m).slice(1);
  return pieces.flatMap((piece) => {
    const [heading = "", ...lines] = piece.trim().split("\n");
    const [, version = "", date = ""] = /^(.*?)(?:\s*-\s*(.+))?$/.exec(heading.trim()) ?? [];
    const items = lines.flatMap((line) => {
      const [, type, content] = /^\+\s+\[(.+?)\]\s+(.+)$/.exec(line.trim()) ?? [];
      return type && content ? [{ type, content }] : [];
    });
    return items.length > 0 ? [{ version: version.trim(), date: date.trim(), items }] : [];
  });
}

/**
 * Reads only the start, so "v0.10.0-beta" counts as 0.10.0, while "0.2" gives undefined for want
 * of a third number.
 */
const readVersion = (text: string) => /^v?(\d+)\.(\d+)\.(\d+)/.exec(text.trim())?.slice(1).map(Number);

/** False as well when one of the two can't be read. */
export function isReleaseNewer(candidate: string, installed: string): boolean {
  const [offered, current] = [readVersion(candidate), readVersion(installed)];
  if (!offered || !current) return false;
  // The first part that differs decides: 0.10.0 against 0.9.9 gives 0, 1, -9, and the 1 makes it
  // newer.
  const difference = offered.map((part, index) => part - (current[index] ?? 0)).find((part) => part !== 0);
  return (difference ?? 0) > 0;
}

/** Some write the "v", others don't. */
export const isSameRelease = (a: string, b: string): boolean => a.replace(/^v/, "") === b.replace(/^v/, "");

const TYPES = new Map<string, [MessageKey, Tone]>([
  ["新增", ["version.types.added", "success"]],
  ["修复", ["version.types.fixed", "danger"]],
  ["调整", ["version.types.changed", "info"]],
  ["优化", ["version.types.optimized", "neutral"]],
  ["文档", ["version.types.docs", "accent"]],
]);
const ENGLISH: Record<string, string> = { Added: "新增", Fixed: "修复", Changed: "调整", Docs: "文档" };

export function changelogTypeLabel(type: string): string {
  const known = TYPES.get(type);
  return known ? translate(known[0]) : type;
}
/**
 * English words go through their Chinese key first, so "Fixed" and "修复" share a color.
 */
export const changelogTypeColor = (type: string): Tone => TYPES.get(ENGLISH[type] ?? type)?.[1] ?? "neutral";
