/*
 * Gives the agent a tool that saves to the user's or the project's memory. The content is trimmed,
 * held against the limit of its mode and handed to the `AgentMemory` that was passed in. Refusals
 * and failed writes are returned as text, so that the model can read them and try again.
 */
import type { ToolDefinition } from "@earendil-works/pi-coding-agent";
import { MEMORY_LIMIT } from "#lib/agent/memory-limits.ts";
import { messageOf } from "../../channels.ts";
import { defineTool, fields, oneOf, text } from "../canvas/tools/tool.ts";
import type { AgentMemory, MemoryWriteMode } from "./files.ts";

/**
 * For a single append; a replace may go up to `MEMORY_LIMIT`.
 */
const APPEND_LIMIT = 2000;

interface MemoryWrite {
  level: "user" | "project";
  mode: MemoryWriteMode;
  content: string;
}

/**
 * `workspace` is a function because it is asked at each project write, not once when the tool is
 * made.
 */
export const createMemoryTool = (memory: AgentMemory, workspace: () => string | undefined): ToolDefinition =>
  defineTool<MemoryWrite>({
    name: "memory_write",
    label: "Memory Write",
    description:
      "保存用户偏好或项目背景到长期记忆。level=user 跨项目生效；level=project 保存到当前项目工作区、仅该项目生效。mode=append 追加一条；mode=replace 用 content 整体替换该级记忆（整理去重时用）。保存的内容从下次会话开始生效。",
    promptSnippet:
      "用户表达稳定的偏好、约定或项目背景时，把要点保存到长期记忆（level=user 跨项目生效 / level=project 保存到当前项目工作区，仅该项目生效）；保存的内容下次会话生效，禁止保存 API Key、令牌等敏感信息。",
    parameters: fields({ level: oneOf(["user", "project"]), mode: oneOf(["append", "replace"]), content: text() }, [
      "level",
      "mode",
      "content",
    ]),
    async run({ level, mode, content: given }) {
      const content = given.trim();
      if (!content) return "错误：content 不能为空。";
      if (mode === "append" && content.length > APPEND_LIMIT) {
        return `错误：append 单次最多 ${APPEND_LIMIT} 字符，请精简后重试，或用 replace 整理。`;
      }
      if (mode === "replace" && content.length > MEMORY_LIMIT) return `错误：replace 最多 ${MEMORY_LIMIT} 字符。`;
      try {
        // Without a workspace the empty path makes `writeProject` fail, and the catch below turns
        // that into the answer.
        if (level === "project") await memory.writeProject(workspace() ?? "", mode, content);
        else await memory.writeUser(mode, content);
      } catch (failure) {
        return `错误：${messageOf(failure)}`;
      }
      return `已保存${level === "project" ? "项目" : "用户"}记忆（mode=${mode}），下次会话生效。内容：\n${content}`;
    },
  });
