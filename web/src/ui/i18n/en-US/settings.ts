/*
 * Holds the English wording for the settings of the agent's memory.
 */
import type { Texts } from "../texts.ts";
import type { settings as zh } from "../zh-CN/settings.ts";

/**
 * The file's location is written into the description, so moving the file means changing this
 * text. `limit` is inserted as a bare number: 2000 reads "At most 2000 characters".
 */
export const settings: Texts<typeof zh> = {
  memory: {
    nav: "Memory",
    description:
      "Preferences and conventions the agent saves during chats. Stored locally at ~/.lumavane/agent/memory/MEMORY.md and applied across projects and sessions.",
    tooLong: "At most {{limit}} characters can be saved.",
  },
};
