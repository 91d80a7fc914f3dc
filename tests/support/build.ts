import { buildProgram, isBuilt } from "../../scripts/program-build.ts";

/** Whole-program tests run against one build of the present sources. */
export default async function setup(): Promise<void> {
  if (isBuilt()) return;
  // Under the test runner's own name for it, the page would get libraries made for looking into them, and be slow.
  const { NODE_ENV } = process.env;
  process.env.NODE_ENV = "production";
  await buildProgram();
  process.env.NODE_ENV = NODE_ENV;
}
