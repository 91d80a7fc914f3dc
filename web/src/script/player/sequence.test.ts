import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createSequence, type FilmElement, type TimelineItem } from "./sequence.ts";

// A picture's clock uses both setInterval and performance.now, so the two have to move together
// when a test advances the time.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const still = (shotId: string, seconds = 4): TimelineItem => ({ shotId, seconds });
function sequenceOf(...timeline: TimelineItem[]) {
  const sequence = createSequence();
  sequence.show(timeline);
  // Gives for example "a plays" or "c, all seen"; an empty timeline gives "undefined".
  const now = () => {
    const { shotId, isPlaying, isEnded } = sequence.store.getState();
    return `${shotId}${isPlaying ? " plays" : ""}${isEnded ? ", all seen" : ""}`;
  };
  return { sequence, now, elapsed: () => sequence.store.getState().elapsed };
}

/** Plays like the browser's: each command is told of later. */
class Film extends EventTarget implements FilmElement {
  currentTime = 0;
  duration = 10;
  paused = true;
  /**
   * Follows from the position, as in a browser, so setting currentTime back to 0 is enough to make
   * the film playable again.
   */
  get ended() {
    return this.currentTime >= this.duration;
  }
  refuses = false;
  /**
   * Sends the event in a microtask, which is why tests advance the time by 0 ms before they look
   * at the result.
   */
  tell = (name: string) => void queueMicrotask(() => this.dispatchEvent(new Event(name)));
  async play() {
    if (this.refuses) throw new Error("not allowed");
    if (this.ended) this.currentTime = 0;
    this.paused = false;
    this.tell("play");
  }
  pause() {
    this.paused = true;
    this.tell("pause");
  }
  /**
   * The pause is told while the film is already over. The sequence must ignore that one, or it
   * would stop before "ended" could lead to the next shot.
   */
  finish() {
    this.paused = true;
    this.currentTime = this.duration;
    this.tell("timeupdate");
    this.tell("pause");
    this.tell("ended");
  }
}

test("pictures follow one another to the end, from which it can be played again", async () => {
  const { sequence, now } = sequenceOf(still("a"), still("b"), still("c"));
  // Starts away from the first shot, to show that playAll goes back to it.
  sequence.select("b");
  sequence.playAll();
  expect(now()).toBe("a plays");
  // Each picture lasts 4 s: a ends at 4 s, b at 8 s and c at 12 s. The steps look at 4.25, 11.75
  // and 12.25 s, just beside these changes.
  await vi.advanceTimersByTimeAsync(4250);
  expect(now()).toBe("b plays");
  await vi.advanceTimersByTimeAsync(7500);
  expect(now()).toBe("c plays");
  await vi.advanceTimersByTimeAsync(500);
  expect(now()).toBe("c, all seen");
  sequence.toggle();
  expect(now()).toBe("a plays");
  await vi.advanceTimersByTimeAsync(12_000);
  sequence.select("b");
  expect(now()).toBe("b");
});

test("one shot by itself stops at its end, and begins anew", async () => {
  const { sequence, now, elapsed } = sequenceOf(still("a", 6), still("b"));
  sequence.play();
  await vi.advanceTimersByTimeAsync(5750);
  expect(now()).toBe("a plays");
  // The clock has been pushed to 6.75 s, but the position is held at the shot's 6.
  await vi.advanceTimersByTimeAsync(1000);
  expect([now(), elapsed()]).toEqual(["a", 6]);
  sequence.play();
  expect([now(), elapsed()]).toEqual(["a plays", 0]);
  sequence.seek(0.5);
  expect(elapsed()).toBe(3);
  sequence.step(1);
  // There is no shot after b, so the second step changes nothing, and it plays on.
  sequence.step(1);
  expect(now()).toBe("b plays");
});

test("a film is played by its element, and the next shot follows when it is over", async () => {
  const { sequence, now, elapsed } = sequenceOf({ ...still("a"), filmId: "film" }, still("b"));
  const film = new Film();
  const detach = sequence.attach(film);
  sequence.playAll();
  // Twice the item's 4 seconds: with a film these don't count, and only the element can end the
  // shot.
  await vi.advanceTimersByTimeAsync(8000);
  expect([film.paused, now()]).toEqual([false, "a plays"]);
  film.tell("durationchange");
  await vi.advanceTimersByTimeAsync(0);
  sequence.seek(0.7);
  expect([film.currentTime, elapsed()]).toEqual([7, 7]);
  // Quicker than the browser tells of the first.
  sequence.toggle();
  sequence.toggle();
  // The late "pause" arrives when the film is running again. It is ignored because the element
  // says it isn't paused.
  await vi.advanceTimersByTimeAsync(0);
  expect([film.paused, now()]).toEqual([false, "a plays"]);
  film.finish();
  await vi.advanceTimersByTimeAsync(0);
  detach?.();
  expect(now()).toBe("b plays");
});

test("a film that arrives plays alone, and takes the user nowhere", async () => {
  const timeline = [still("a"), { ...still("b"), filmId: "film" }, still("c")];
  const { sequence, now } = sequenceOf(...timeline);
  const arrive = async () => {
    const film = new Film();
    sequence.playArrived();
    const detach = sequence.attach(film);
    await vi.advanceTimersByTimeAsync(0);
    return { film, detach };
  };
  sequence.select("b");
  const first = await arrive();
  expect([first.film.paused, now()]).toEqual([false, "b plays"]);
  first.film.finish();
  await vi.advanceTimersByTimeAsync(0);
  first.detach?.();
  // In shot mode a film that the user started would go on to c and wait there; one that began by
  // itself stays.
  expect(now()).toBe("b");

  sequence.playAll();
  await vi.advanceTimersByTimeAsync(4250);
  // No element is attached, so b would wait for ever. Marked as broken, it runs its 4 s as a
  // picture from here, and c ends 8 s later.
  sequence.skipFilm();
  await vi.advanceTimersByTimeAsync(8500);
  expect(now()).toBe("c, all seen");
  const last = await arrive();
  expect(now()).toBe("c plays");
  // Leaving the shot also ends the play that nobody asked for, so b is shown at rest.
  sequence.select("b");
  last.detach?.();
  expect(now()).toBe("b");
});

test("a film that can't be played holds nothing up", async () => {
  const { sequence, now } = sequenceOf({ ...still("a"), filmId: "film" }, still("b"));
  const film = new Film();
  film.refuses = true;
  const detach = sequence.attach(film);
  sequence.playAll();
  await vi.advanceTimersByTimeAsync(0);
  // The refusal comes back as a rejected promise, and the state must not go on saying that it
  // plays.
  expect(now()).toBe("a");
  detach?.();
  sequence.playAll();
  sequence.skipFilm();
  await vi.advanceTimersByTimeAsync(4250);
  expect(now()).toBe("b plays");
});

test("the shot stays when others come or go, and begins anew with another film", () => {
  const { sequence, now, elapsed } = sequenceOf(still("a"), still("b"), still("c"));
  sequence.select("b");
  sequence.seek(0.5);
  // Now b is third instead of second: it is found by its id, and its 2 seconds are kept.
  sequence.show([still("new"), still("a"), still("b")]);
  expect([now(), elapsed()]).toEqual(["b", 2]);
  sequence.show([still("a"), { ...still("b"), filmId: "film" }]);
  expect([now(), elapsed()]).toEqual(["b", 0]);
  // With b gone, its place 1 is cut to the last one there is, which is a.
  sequence.show([still("a")]);
  expect(now()).toBe("a");
  sequence.show([]);
  expect(now()).toBe("undefined");
});
