/*
 * Starts the films of a group on a TestCanvas and checks which are ordered and how they are
 * counted. The films are started one after another with pauses, so the tests run on fake timers
 * and move the clock themselves: they begin the start, advance the time and then await it.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { useLastOrders } from "../../generation/tasks/last-orders.ts";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { TestCanvas } from "./test-canvas.ts";

beforeAll(() => {
  vi.stubGlobal("localStorage", { setItem() {}, getItem: () => null });
  vi.useFakeTimers();
  setUiLanguage("en-US");
});
afterAll(() => {
  setUiLanguage("zh-CN");
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Builds a group with one film node for each entry, keyed by id, and returns the canvas once the
 * start is over.
 */
async function startFilms(models: Record<string, string>, answers: TestCanvas["answers"] = [], recovers = false) {
  const canvas = new TestCanvas();
  canvas.recovers = recovers;
  // Doubles the channel "s" as one without a key, whose films can't be ordered.
  const channels = canvas.config.channels.flatMap((one) =>
    one.id === "s" ? [one, { ...one, id: "keyless", apiKey: "" }] : one,
  );
  canvas.config = { ...canvas.config, channels };
  canvas.add("group", "group");
  for (const [id, model] of Object.entries(models)) {
    canvas.add(id, "video", { groupId: "group", prompt: id, model, status: id === "done" ? "success" : "idle" });
  }
  canvas.answers = answers;
  // Awaited after the clock has moved; awaited here, it would never end.
  const starting = canvas.startFilms("group");
  await vi.advanceTimersByTimeAsync(10_000);
  await starting;
  return canvas;
}

test("only the films that are being made count as started, and one that waits at its service is only fetched", async () => {
  const fal = "f::fal-ai/veo3.1";
  // "done" is skipped as finished, "keyless" opens the settings, "refused" reaches the service and
  // fails. That makes two orders but one film started.
  const canvas = await startFilms({ refused: fal, made: fal, keyless: "keyless::film-script", done: fal }, [
    new Error("no credit"),
  ]);
  expect([canvas.tasks.length, canvas.settingsOpened]).toEqual([2, 1]);
  expect(canvas.notices).toEqual([
    expect.stringContaining("no credit"),
    "Started 1 video generation, skipped 1 with finished clips",
  ]);

  // An order that the service already has is picked up again: it counts as started, but no new
  // task is made.
  const waiting = await startFilms({ made: fal }, [], true);
  expect([waiting.tasks.length, waiting.notices]).toEqual([
    0,
    ["Started 1 video generation, skipped 0 with finished clips"],
  ]);
  const none = await startFilms({ keyless: "keyless::film-script" });
  expect(none.notices).toEqual([]);

  // The page itself waits for these.
  const isMade = new Promise<string>(() => {});
  const awaited = await startFilms({ refused: "s::film-script", made: "s::film-script" }, [new Error("busy"), isMade]);
  expect(awaited.notices).toEqual([
    expect.stringContaining("busy"),
    "Started 1 video generation, skipped 0 with finished clips",
  ]);
});

test("films whose turn comes later are made once, though they are asked for again meanwhile, or never if the user quits", async () => {
  const canvas = new TestCanvas();
  canvas.add("group", "group");
  for (const id of ["one", "two", "three"]) {
    canvas.add(id, "video", { groupId: "group", prompt: id, model: "f::fal-ai/veo3.1" });
  }
  const first = canvas.startFilms("group");
  // By now the first film is ordered and the others wait their turn, so the second start meets
  // both kinds.
  await vi.advanceTimersByTimeAsync(100);
  const second = canvas.startFilms("group");
  await vi.advanceTimersByTimeAsync(10_000);
  await Promise.all([first, second]);
  expect(canvas.tasks.map(({ prompt }) => prompt)).toEqual(["one", "two", "three"]);

  for (const id of ["four", "five"]) {
    canvas.add(id, "video", { groupId: "group", prompt: id, model: "f::fal-ai/veo3.1" });
  }
  const last = canvas.startFilms("group");
  await vi.advanceTimersByTimeAsync(100);
  // The user quits between the two films: "four" is out already, "five" is ordered neither by its
  // turn nor by the retry.
  useLastOrders.setState({ areOver: true });
  await vi.advanceTimersByTimeAsync(10_000);
  await last;
  await canvas.retry("five");
  // This state is shared beyond the canvas, so it is set back.
  useLastOrders.setState({ areOver: false });
  expect(canvas.tasks.slice(3).map(({ prompt }) => prompt)).toEqual(["four"]);
});
