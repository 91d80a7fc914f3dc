import { afterEach, beforeEach } from "vitest";
import { forgetScenes } from "../stand-ins/text-model.ts";
import { Program } from "./program.ts";

beforeEach(forgetScenes);

/** What the programs wrote last belongs to a failure: much of what goes wrong shows only there. */
afterEach(({ task }) => {
  if (task.result?.state !== "fail") return;
  for (const { output } of Program.open) if (output) console.log(`The program wrote:\n${output.slice(-3000)}`);
});
