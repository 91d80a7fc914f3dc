/*
 * Keeps boxes by id in a grid of square cells, so that a search need not test them all. A box is
 * filed under each cell it touches, or in a separate set when it spans too many. A search gathers
 * candidates from both and tests their real boxes, so the cells only narrow the choice and sharing
 * one is no proof of an overlap.
 */
import type { Rect } from "../../../types/canvas.ts";

const CELL = 1024;
/** Boxes over more cells than this are looked at in every search instead. */
const MANY_CELLS = 256;
const HALF = 2 ** 20;

/** Finds boxes near a place without a walk over all of them. */
export class SpatialIndex {
  readonly #boxes = new Map<string, Rect>();
  readonly #cells = new Map<number, Set<string>>();
  readonly #huge = new Set<string>();

  #cellsOf({ x, y, width, height }: Rect): number[] | null {
    const [x0, x1] = [Math.floor(x / CELL), Math.floor((x + width) / CELL)];
    const [y0, y1] = [Math.floor(y / CELL), Math.floor((y + height) / CELL)];
    // Negated because comparisons with NaN are false: such a box counts as huge too.
    if (!((x1 - x0 + 1) * (y1 - y0 + 1) <= MANY_CELLS)) return null;
    const keys: number[] = [];
    // Packs column and row into one number. Rows must stay from -HALF to HALF - 1, or they run
    // into the next column's keys; one column further adds 2 ** 21.
    for (let cx = x0; cx <= x1; cx++) for (let cy = y0; cy <= y1; cy++) keys.push((cx + HALF) * 2 * HALF + cy + HALF);
    return keys;
  }

  put(id: string, box: Rect): void {
    this.remove(id);
    this.#boxes.set(id, box);
    const cells = this.#cellsOf(box);
    if (!cells) {
      this.#huge.add(id);
      return;
    }
    for (const key of cells) {
      const cell = this.#cells.get(key);
      if (cell) cell.add(id);
      else this.#cells.set(key, new Set([id]));
    }
  }

  remove(id: string): void {
    const box = this.#boxes.get(id);
    if (!box) return;
    this.#boxes.delete(id);
    this.#huge.delete(id);
    // The cells are worked out again from the stored box, so a box must not be changed in place
    // after it was put, or its id stays behind in the old cells.
    for (const key of this.#cellsOf(box) ?? []) {
      const cell = this.#cells.get(key);
      cell?.delete(id);
      if (cell?.size === 0) this.#cells.delete(key);
    }
  }

  /** The boxes that reach into the area; touching edges don't count. */
  find(area: Rect): Set<string> {
    const found = new Set<string>();
    const look = (id: string) => {
      const box = this.#boxes.get(id);
      if (box && overlaps(box, area)) found.add(id);
    };
    const [x0, x1] = [Math.floor(area.x / CELL), Math.floor((area.x + area.width) / CELL)];
    const [y0, y1] = [Math.floor(area.y / CELL), Math.floor((area.y + area.height) / CELL)];
    // An area with more cells than are filled, as in a view zoomed far out, would mostly visit
    // empty ones, so walking the boxes bounds the work.
    if ((x1 - x0 + 1) * (y1 - y0 + 1) > this.#cells.size) {
      for (const id of this.#boxes.keys()) look(id);
      return found;
    }
    for (const id of this.#huge) look(id);
    for (let cx = x0; cx <= x1; cx++) {
      for (let cy = y0; cy <= y1; cy++) {
        for (const id of this.#cells.get((cx + HALF) * 2 * HALF + cy + HALF) ?? []) look(id);
      }
    }
    return found;
  }
}

export const overlaps = (a: Rect, b: Rect): boolean =>
  a.x < b.x + b.width && a.x + a.width > b.x && a.y < b.y + b.height && a.y + a.height > b.y;

export const contains = (outer: Rect, inner: Rect): boolean =>
  outer.x <= inner.x &&
  outer.y <= inner.y &&
  outer.x + outer.width >= inner.x + inner.width &&
  outer.y + outer.height >= inner.y + inner.height;
