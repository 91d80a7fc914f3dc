import type { TestProject } from "vitest/node";
import { startStandIns } from "./server.ts";

declare module "vitest" {
  interface ProvidedContext {
    /** Where the outside services are played. */
    standIns: string;
  }
}

/** Starts the stand-ins for the tests that run in a page. */
export default async function setup(project: TestProject): Promise<() => Promise<void>> {
  const standIns = await startStandIns();
  project.provide("standIns", standIns.url);
  return standIns.close;
}
