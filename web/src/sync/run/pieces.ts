import { isFields } from "../../lib/fields.ts";

/** What the page takes over in a few milliseconds. */
const PIECE_SIZE = 1_000;

/** A part of a large value: entries of the list or record with that number. A piece that opens another one names it. */
export type Piece =
  | { into: number; entries: [key: string | number, value: unknown][] }
  | { into: number; key: string | number; opens: number; isList: boolean };

/** Takes a value apart that would hold up the page if it came as a whole. */
export function* takeApart(value: unknown): Generator<Piece, void> {
  const sizes = new Map<object, number>();
  const measure = (one: unknown): number => {
    if (typeof one === "string") return 1 + one.length / 100;
    if (typeof one !== "object" || one === null) return 1;
    const size = Object.values(one).reduce((sum: number, held) => sum + measure(held), 1);
    sizes.set(one, size);
    return size;
  };
  measure(value);
  const sizeOf = (one: unknown) => sizes.get(one as object) ?? 1;

  let count = 0;
  function* walk(container: object, into: number): Generator<Piece, void> {
    let entries: [string | number, unknown][] = [];
    let size = 0;
    for (const [name, held] of Object.entries(container)) {
      // Nobody has written such a field, and setting it would change the record's kind.
      if (name === "__proto__") continue;
      const key = Array.isArray(container) ? Number(name) : name;
      const isLarge = sizeOf(held) > PIECE_SIZE && (Array.isArray(held) || isFields(held));
      if (!isLarge) {
        entries.push([key, held]);
        size += sizeOf(held);
      }
      if (entries.length > 0 && (isLarge || size > PIECE_SIZE)) {
        yield { into, entries };
        [entries, size] = [[], 0];
      }
      if (!isLarge) continue;
      const opens = ++count;
      yield { into, key, opens, isList: Array.isArray(held) };
      yield* walk(held, opens);
    }
    if (entries.length > 0) yield { into, entries };
  }
  yield* walk({ value }, 0);
}

/** Puts such a value together again. */
export function joiner() {
  const whole: { value?: unknown } = {};
  const open = new Map<number, Record<string | number, unknown>>([[0, whole]]);
  return {
    add(piece: Piece): void {
      const container = open.get(piece.into) ?? {};
      if ("entries" in piece) for (const [key, held] of piece.entries) container[key] = held;
      else {
        const opened = (piece.isList ? [] : {}) as Record<string | number, unknown>;
        container[piece.key] = opened;
        open.set(piece.opens, opened);
      }
    },
    value: () => whole.value,
  };
}
