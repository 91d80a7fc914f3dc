import type { Turn, TurnItem } from "./types.ts";

/** A finished turn as it is shown: what led to the answer, which is folded away, and what stays in sight. */
export function turnParts({ items }: Turn): { process: TurnItem[]; outcome: TurnItem[] } {
  const stays = (item: TurnItem) => item.role === "compaction" || item.role === "error";
  const last = items.findLastIndex((item) => !stays(item));
  const isOutcome = (item: TurnItem, index: number) =>
    item.role === "compaction" || index > last || (index === last && item.role === "assistant");
  return { process: items.filter((item, index) => !isOutcome(item, index)), outcome: items.filter(isOutcome) };
}
