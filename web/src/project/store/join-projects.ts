import type { Canvas, Project } from "../../types/canvas.ts";

interface Identified {
  id: string;
}
const indexed = <T extends Identified>(list: readonly T[]) => new Map(list.map((one) => [one.id, one]));

/**
 * Joins what storage holds with what was done since `shown` was shown: what was removed stays removed, what
 * wasn't touched is taken from storage, and what is new on either side is kept.
 */
function joinLists<T extends Identified>(
  stored: readonly T[],
  current: readonly T[],
  shown: readonly T[],
  joinOne: (stored: T, current: T, shown: T | undefined) => T,
): T[] {
  const [inStore, now, before] = [indexed(stored), indexed(current), indexed(shown)];
  const made = current.filter((one) => !inStore.has(one.id) && before.get(one.id) !== one);
  const kept = stored
    .filter((one) => now.has(one.id) || !before.has(one.id))
    .map((one) => {
      const mine = now.get(one.id);
      const old = before.get(one.id);
      return mine === undefined || mine === old ? one : joinOne(one, mine, old);
    });
  return [...made, ...kept];
}

const joinCanvases = (stored: Canvas, current: Canvas, shown: Canvas | undefined): Canvas => {
  const takeCurrent = <T>(_: T, mine: T) => mine;
  return {
    ...current,
    nodes: joinLists(stored.nodes, current.nodes, shown?.nodes ?? [], takeCurrent),
    connections: joinLists(stored.connections, current.connections, shown?.connections ?? [], takeCurrent),
  };
};

export function joinProjects(stored: Project[], current: readonly Project[], shown: readonly Project[]): Project[] {
  if (current === shown) return stored;
  return joinLists(stored, current, shown, (one, mine, old) => ({
    ...one,
    ...mine,
    canvases: joinLists(one.canvases, mine.canvases, old?.canvases ?? [], joinCanvases),
  }));
}
