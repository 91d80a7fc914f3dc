/*
 * Opens three rooms, lets the middle one fail as it stops, and reads the order of the ends from a
 * shared list of steps.
 */
import { expect, test, vi } from "vitest";
import { createRooms } from "./rooms.ts";

test("rooms stop one after another, the last first, also after one that fails", async () => {
  const refusal = vi.spyOn(console, "error").mockImplementation(() => {});
  const rooms = createRooms();
  const steps: string[] = [];
  const start = async (name: string, fails = false) => ({
    name,
    async stop() {
      steps.push(`${name} begins`);
      // Gives up its turn once: if the rooms were stopped together, another would begin before
      // this one ends.
      await Promise.resolve();
      if (fails) throw new Error(name);
      steps.push(`${name} ends`);
    },
  });
  const files = await rooms.open(start("files"));
  await rooms.open(start(`agent with ${files.name}`, true));
  await rooms.open(start("network"));
  await rooms.stop();
  expect(steps).toEqual(["network begins", "network ends", "agent with files begins", "files begins", "files ends"]);
  expect(refusal).toHaveBeenCalledOnce();
  refusal.mockRestore();
});
