import { ask, push, tell } from "./channel.ts";

export const TASKS = {
  setActiveCount: tell<[count: number]>("tasks:set-active-count", 1),
  /** The user quits while something is being made. From then on only orders that aren't confirmed count as active. */
  onQuit: push<null>("tasks:quit"),
  /** The bytes that still fit on the disk with the program's own files. */
  freeSpace: ask<[], number>("tasks:free-space", 0),
};
