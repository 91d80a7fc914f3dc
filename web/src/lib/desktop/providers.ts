import { ask } from "./channel.ts";

/** From now on the page can read what these origins answer, though they let in no pages. It replaces the last list. */
export const PROVIDERS = { letIn: ask<[origins: readonly string[]], void>("providers:let-in", 1) };
