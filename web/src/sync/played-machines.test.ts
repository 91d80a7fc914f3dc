/*
 * Lets simulated machines work and sync in a random order under a faked clock, then checks that no
 * word was lost and that all hold the same. Everything random comes from one seed, so a play can
 * be repeated. After the random part the server is made reliable and the machines sync in rounds
 * until nothing should be left to do.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { randomFrom } from "../generation/tasks/played-day.ts";
import { type PlayedMachine, PlayedWorld, playMachines, takeTurns } from "./played-machines.ts";
import { canvasContent, projectContent } from "./versions.ts";

const SEED = Number(import.meta.env.VITE_SEED ?? Date.now() % 1_000_000);
const PLAYS = Number(import.meta.env.VITE_PLAYS ?? 20);
// Play number `index` uses `SEED + index`. A reported seed given as VITE_SEED therefore comes
// first in the next run.
console.log(`VITE_SEED=${SEED}`);

beforeAll(() => void vi.stubGlobal("window", {}));
afterAll(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});
const worldOf = (seed: number) => new PlayedWorld(randomFrom(seed), (time) => vi.setSystemTime(time));

/**
 * Sorted, since machines may hold the same projects in another order. Each machine's own `files`
 * are used to compare media.
 */
const contentsOf = ({ projects, files }: PlayedMachine): string =>
  projects
    .flatMap((project) => [
      `${project.id} ${projectContent(project)}`,
      ...project.canvases.map((canvas) => `${canvas.id} ${canvasContent(canvas, project.id, files)}`),
    ])
    .sort()
    .join("\n");

/** Answers what went wrong, if anything. In the end every server is a good one. */
async function play(seed: number, count: number): Promise<string | undefined> {
  const world = worldOf(seed);
  if (seed % 2) world.server.trouble = world.random;
  const machines = await playMachines(count, world);
  world.server.trouble = undefined;
  for (const machine of machines) {
    await machine.kill();
    await machine.finishRuns();
  }
  // One round isn't enough: the first machine syncs before the last one has sent its work.
  for (let round = 0; round < 3; round++) for (const machine of machines) await machine.sync();
  const lost = [...world.words].filter((word) =>
    machines.some((machine) => !machine.wordsIn(machine.projects).includes(word)),
  );
  if (lost.length > 0) return `lost ${lost}`;
  if (new Set(machines.map(contentsOf)).size > 1) return "machines differ";
  const { uploads } = world.server;
  const before = machines.map(({ projects }) => projects);
  for (const machine of machines) await machine.sync();
  // Compared by identity: a merge that changes nothing must answer the very list it was given.
  if (machines.some(({ projects }, index) => projects !== before[index])) return "a fourth round changes something";
  return world.server.uploads > uploads ? "a fourth round sends files" : undefined;
}

test("machines that work and sync in any order lose no edit, and become equal", async () => {
  const faults: string[] = [];
  for (let index = 0; index < PLAYS; index++) {
    for (const count of [2, 3]) {
      // An exception becomes a fault like the others, so the remaining plays still run and its
      // seed is reported.
      const fault = await play(SEED + index, count).catch(String);
      if (fault) faults.push(`VITE_SEED=${SEED + index}, ${count} machines: ${fault}`);
    }
  }
  expect(faults).toEqual([]);
});

test("users who sync before they work never find another version", async () => {
  for (let index = 0; index < PLAYS / 4; index++) {
    const machines = await takeTurns(3, worldOf(SEED + index));
    const titles = machines.flatMap(({ projects }) => projects.flatMap(({ canvases }) => canvases));
    expect(new Set(titles.map(({ title }) => title)), `VITE_SEED=${SEED + index}`).toEqual(new Set(["Canvas"]));
  }
});
