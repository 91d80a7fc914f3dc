import { buildProgram, isBuilt } from "../../scripts/program-build.ts";

/** Whole-program tests run against one build of the present sources. */
export default async function setup(): Promise<void> {
  if (!isBuilt()) await buildProgram();
}
