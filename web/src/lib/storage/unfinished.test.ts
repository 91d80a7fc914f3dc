/*
 * Tries how two versions of a text are joined, and how forms are kept between writes. The module's
 * map and timer live on from one test to the next, so their order counts.
 */
import { afterAll, expect, test, vi } from "vitest";
import { settings } from "./settings.ts";
import { keepUnfinished, readUnfinished, withNewer } from "./unfinished.ts";

vi.useFakeTimers();
afterAll(() => void vi.useRealTimers());

// "bluebell" begins with "blue", but what follows is on the same line, so it is no note below the
// saved text and both versions stay whole.
test.each([
  ["what nobody else touched", "blue", "green", "blue", "green"],
  ["what was saved before the program ended", "blue", "green", "green", "green"],
  ["a note below", "blue", "green", "blue\nRome\n", "green\nRome\n"],
  ["a note below a text that was cleared", "blue\n", "", "blue\nRome\n", "Rome\n"],
  ["an own note below another text", "blue", "blue\nRome", "green\n", "green\nRome"],
  ["a note from each", "blue\n", "blue\nRome", "blue\nOslo\n", "blue\nRome\nOslo\n"],
  ["two texts that begin alike", "blue", "blueberry", "bluebell", "bluebell\nblueberry"],
  ["two texts", "blue", "green", "red", "red\ngreen"],
])("%s", (_, saved, edited, now, both) => {
  expect(withNewer({ saved, edited }, now)).toBe(both);
});

test("forms of what is long gone make room", () => {
  const texts = { name: { saved: "", edited: "Tom" } };
  for (let form = 0; form < 100; form += 1) keepUnfinished(`${form}`, texts);
  expect([readUnfinished("0"), readUnfinished("99")]).toEqual([{}, texts]);
});

test("what is typed without a pause is kept every half second", () => {
  // The test before has left a write waiting, which would shift the half seconds counted here.
  vi.runAllTimers();
  const kept = vi.spyOn(settings, "setItem");
  for (let letters = 1; letters <= 20; letters += 1) {
    keepUnfinished("memory", { memory: { saved: "", edited: "a".repeat(letters) } });
    vi.advanceTimersByTime(100);
  }
  expect(kept.mock.calls.map(([, text]) => /a+(?="}}\]\]$)/.exec(text)?.[0].length)).toEqual([5, 10, 15, 20]);
  kept.mockRestore();
});
