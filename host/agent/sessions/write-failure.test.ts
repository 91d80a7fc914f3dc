/*
 * Plays a disk that runs full during a conversation and checks that the session recovers. The
 * append function of node:fs is swapped for one that fails from a chosen entry on. Prompts must
 * then fail until there is room again, and a second registry over the same home shows what the
 * file really holds.
 */
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { afterEach, expect, test } from "vitest";
import { CANVAS, startModel, startRegistry, temporaryHome } from "./test-agent.ts";

const { appendFileSync } = fs;
const replaceAppend = (append: typeof appendFileSync) => {
  fs.appendFileSync = append;
  // Modules that import the function by name see the swapped one only after this call.
  syncBuiltinESMExports();
};
afterEach(() => replaceAppend(appendFileSync));

/** From its nth entry on a session finds the disk full. The last piece that still fits ends like a whole line. */
function fillDisk(nth: number): void {
  let written = 0;
  replaceAppend((file, data) => {
    written += 1;
    if (written < nth) return appendFileSync(file, data);
    const text = String(data);
    // Cuts after the first brace that closes: {"a":{"b":1},"c":2} leaves {"a":{"b":1} in the file.
    appendFileSync(file, text.slice(0, text.indexOf("}") + 1));
    throw new Error("ENOSPC: no space left on device, write");
  });
}

test.each([
  ["prompt", 1],
  ["note of an extension", 2],
  ["call of a tool", 3],
  ["result", 4],
])("a conversation goes on from what its file holds when there is no room for a %s", async (_, nth) => {
  const home = await temporaryHome();
  const call = { calls: [{ name: "bash", args: { command: "true" } }] };
  const model = await startModel({ say: "Hello." }, call, { say: "Done." }, { say: "Again." });
  const { registry } = startRegistry(home);
  registry.setModelConfig(model.config);
  const { sessionId } = await registry.createSession({ scope: CANVAS, title: "Film" });
  registry.live(sessionId).state.approvalMode = "full_access";
  await registry.prompt(sessionId, "Hi");

  fillDisk(nth);
  const failed = { ok: false, error: expect.stringContaining("ENOSPC") };
  const prompts = ["Work", "Queued"].map((text) => registry.prompt(sessionId, text));
  expect(await Promise.all(prompts)).toEqual([failed, failed]);
  expect(await registry.prompt(sessionId, "Still full")).toEqual(failed);
  // Taken while the disk is still full, so this is what outlived the failures.
  const { entries: kept } = await registry.openSession(sessionId);
  replaceAppend(appendFileSync);
  expect(await registry.prompt(sessionId, "Room again")).toEqual({ ok: true });
  await registry.dispose();

  const { entries } = await startRegistry(home).registry.openSession(sessionId);
  expect(entries.slice(0, kept.length)).toEqual(kept);
  // Nothing of the three failed prompts may stand between the kept entries and the new one.
  expect(entries[kept.length]?.text).toBe("Room again");
  expect(entries.at(-1)?.role).toBe("assistant");
  await model.close();
});
