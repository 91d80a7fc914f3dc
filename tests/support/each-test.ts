import { afterEach, beforeEach } from "vitest";
import { forgetScenes } from "../stand-ins/text-model.ts";
import { Program } from "./program.ts";

beforeEach(forgetScenes);

/** What the programs wrote last belongs to a failure. That of a first try is shown nowhere else. */
afterEach(({ task: { name, result } }) => {
  if (result?.state !== "fail") return;
  const outputs = [...Program.open].map(({ output }) => output && `The program wrote:\n${output.slice(-3000)}`);
  console.log([`✗ ${name}`, result.errors?.at(-1)?.stack, ...outputs].filter(Boolean).join("\n"));
});
