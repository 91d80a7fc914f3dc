/**
 * Chinese texts for the agent's memory; tooLong has a {{limit}} placeholder for the number of
 * characters.
 */
export const settings = {
  memory: {
    nav: "记忆",
    description:
      "Agent 在对话中记下的偏好与约定，保存在本地 ~/.lumavane/agent/memory/MEMORY.md，对所有项目和会话生效。",
    tooLong: "最多可保存 {{limit}} 个字符。",
  },
};
