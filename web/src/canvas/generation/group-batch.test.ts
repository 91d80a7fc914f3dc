import { afterAll, beforeAll, expect, test, vi } from "vitest";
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

async function startFilms(models: Record<string, string>, refused = "", recovers = false) {
  const canvas = new TestCanvas();
  canvas.recovers = recovers;
  const channels = canvas.config.channels.map((one) => (one.id === "s" ? { ...one, apiKey: "" } : one));
  canvas.config = { ...canvas.config, channels };
  canvas.add("group", "group");
  for (const [id, model] of Object.entries(models)) {
    canvas.add(id, "video", { groupId: "group", prompt: id, model, status: id === "done" ? "success" : "idle" });
  }
  if (refused) canvas.answers = [new Error(refused)];
  const starting = canvas.startFilms("group");
  await vi.advanceTimersByTimeAsync(10_000);
  await starting;
  return canvas;
}

test("only the films that are being made count as started, and one that waits at its service is only fetched", async () => {
  const fal = "f::fal-ai/veo3.1";
  const canvas = await startFilms({ refused: fal, made: fal, keyless: "s::film-script", done: fal }, "no credit");
  expect([canvas.tasks.length, canvas.settingsOpened]).toEqual([2, 1]);
  expect(canvas.notices).toEqual([
    expect.stringContaining("no credit"),
    "Started 1 video generations, skipped 1 with finished clips",
  ]);

  const waiting = await startFilms({ made: fal }, "", true);
  expect([waiting.tasks.length, waiting.notices]).toEqual([
    0,
    ["Started 1 video generations, skipped 0 with finished clips"],
  ]);
  const none = await startFilms({ keyless: "s::film-script" });
  expect(none.notices).toEqual([]);
});

test("films whose turn comes later are made once, though they are asked for again meanwhile", async () => {
  const canvas = new TestCanvas();
  canvas.add("group", "group");
  for (const id of ["one", "two", "three"]) {
    canvas.add(id, "video", { groupId: "group", prompt: id, model: "f::fal-ai/veo3.1" });
  }
  const first = canvas.startFilms("group");
  await vi.advanceTimersByTimeAsync(100);
  const second = canvas.startFilms("group");
  await vi.advanceTimersByTimeAsync(10_000);
  await Promise.all([first, second]);
  expect(canvas.tasks.map(({ prompt }) => prompt)).toEqual(["one", "two", "three"]);
});
