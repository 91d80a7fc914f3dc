import { tell } from "./channel.ts";

export const TASKS = { setActiveCount: tell<[count: number]>("tasks:set-active-count", 1) };
