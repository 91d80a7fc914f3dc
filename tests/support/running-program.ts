import type { Page } from "playwright";
import { afterAll, beforeAll, beforeEach } from "vitest";
import type { ModelCapability } from "../../web/src/types/ai-config.ts";
import { type StandIns, startStandIns } from "../stand-ins/server.ts";
import { FirstMinutes } from "./first-minutes.ts";
import { Program } from "./program.ts";

/** What all tests of a file work with. Each file has its own. */
export let standIns: StandIns;
export let program: Program;
export let page: Page;
export let user: FirstMinutes;

function use(opened: Page): void {
  page = opened;
  user = new FirstMinutes(page);
}
/** Starts the program again, after a kill too. */
export const restart = async (): Promise<void> => use(await program.restart());
export const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });

interface Start {
  /** Settings for the program. */
  env?: () => Record<string, string>;
  /**
   * Stores what all tests of the file begin with. It says that they don't need each other: a second try then gets a new
   * program, instead of whatever the first one left.
   */
  prepare?: () => Promise<unknown>;
}

/** Starts the built program beside the played services, and ends both after the last test. */
export function startProgram({ env = () => ({}), prepare }: Start = {}): void {
  const begin = async () => {
    standIns = await startStandIns();
    program = await Program.start({ env: env() });
    use(await program.page());
    await prepare?.();
  };
  const end = async () => {
    await program?.dispose();
    await standIns?.close();
  };
  beforeAll(begin);
  afterAll(end);
  beforeEach(async ({ task }) => {
    if (!prepare || !task.result?.retryCount) return;
    await end();
    await begin();
  });
}

/** Loads the page anew, in English, as a user has set it. */
export async function openWith(config: object): Promise<void> {
  await page.evaluate(
    (stored) => localStorage.setItem("lumavane:ai_config_store", stored),
    JSON.stringify({ state: { config }, version: 0 }),
  );
  await user.speakEnglish();
}

/** A provider whose services are played, with the models that the user has chosen for everything. */
export function ownProvider(apiKey: string, models: Record<string, ModelCapability>) {
  const list = Object.entries(models).map(([name, capability]) => ({ name, capability, supportsImageInput: true }));
  const chosen = list.toReversed().map(({ name, capability }) => [`${capability}Model`, `own::${name}`]);
  const agentModel = `own::${list.find(({ capability }) => capability === "text")?.name}`;
  return {
    channels: [{ id: "own", name: "Own", apiKey, baseUrl: standIns.url, models: list }],
    agentModel,
    canvasImageCount: "1",
    ...Object.fromEntries(chosen),
  };
}

/** Tells the played services what comes next. */
export const control = (path: "/__tasks" | "/__next", body: { key: string; state?: string; reply?: object }) =>
  fetch(standIns.url + path, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(body),
  });
