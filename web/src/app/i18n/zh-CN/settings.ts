/**
 * Holds the zh-CN texts for the memory settings, whose description names the path where the
 * memories are stored.
 */
export const settings = {
  memory: {
    nav: "Memory",
    description:
      "Preferences and conventions the agent saves during chats. Stored locally at ~/.lumavane/agent/memory/MEMORY.md and applied across projects and sessions.",
  },
};
