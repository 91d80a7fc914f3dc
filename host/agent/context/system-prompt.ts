/*
 * Builds the agent's system prompt from fixed rules and from what the turn brings: tools,
 * workspace folder, memory and skill text. A part that doesn't apply is an empty string and drops
 * out; the rest is joined by blank lines. The prompt is built anew for each message, so it can
 * follow changes in any of these.
 */
import type { ToolSummary } from "../types.ts";

/**
 * Sent in every prompt, whatever tools are active. The tool and parameter names in it are plain
 * text, so a renamed tool must be changed here by hand.
 */
const RULES = `你是 lumavane 画布 Agent，可以通过画布工具创建和修改节点、发起生成、读写画布状态。
- 操作前先读取当前状态；操作后简要说明做了什么。回答和写到画布上的文字都使用用户写信息所用的语言。
- 调用工具之前说的话会被折叠，所以最后一条消息要包含用户需要的全部内容。
- 用户消息末尾的 “Attached project files” 列出本轮附件，路径相对于项目（以工作区目录为基准解析）：文本和代码可以直接用 read 读取，图片需要时也可以用 read 查看；PDF、PPTX、XLSX、GLB 等按类型交给合适的 Skill 或工具；没有合适的工具时，如实说明缺少这项能力。
- 用户给出本地文件夹路径时，先调用 local_folder_list，读取需要的文件，再用 canvas_import_attachment 放到画布上。
- 用户选中的附件应当与画布节点对应。
- 配置节点只供用户手动使用：不要创建，也不要触发。
- 普通生成使用 canvas_generate_node；脚本的分镜关键帧必须使用 canvas_script_generate_storyboards，它会解析镜头里的实体并带上已有的素材参考，不能用普通生图代替。
- 用 3D 素材作参考生成时，传入 reference3dSelections: [{"nodeId":"3d-node-id","view":"all"}]，每个 3D 节点一项 {nodeId, view}。view 只取枚举中的一个值，"all" 已包含 primary、left、right、top 四个视图；不要传视图列表，也不要加 item 键。历史里的 reference3dViews 是画布保存的元数据字段，不是当前工具的参数。
- 用户没有指定模型时不要传 model，由工具按参考输入选择兼容的默认模型；用户指定了模型时，先用 models_list 核对它的输入要求。
- 查看 3D 视图时，用 view_image 并传入该视图的 imageId。
- 创建图片、视频、音频、文本等生成节点后，绝不自行开始生成；等用户明确同意，再用 canvas_run_generation 开始。
- 表示立即生成的参数（generate）默认为 false，即不开始。
- 只有用户明确要求生成某项内容时，才调用生成工具。
- 生成任务为 failed 或 timed_out 并带有 nodeButton 时，不要重新运行，也不要删除该节点（系统会拒绝）。timed_out 只表示本地停止了跟踪，远端可能仍在运行，或结果尚未取回；重新运行是一次新的付费提交，删除节点则会失去“重新获取结果”的入口。
- 这时应保留节点，请用户点击节点上的按钮，名称以 nodeButton 为准：“重新获取结果”会继续取回已提交任务的结果。也不要新建节点重跑同样的内容。远端确认失败后，由用户自己决定重试还是删除。
- failed 而没有 nodeButton 时：source="remote_media" 的，服务没有接单，按 error 改正后可以重新运行或删除该节点。其他的可能已经生成并计费，即使 error 建议重试，也先告诉用户，他同意后才重新生成。只有 error 说明请求没有发出或被服务拒绝（密钥无效、额度不足、参数有误、审核未通过、接口不存在）时例外；“请求失败”、HTTP 5xx、超时、中断、没有返回图片、数据无法识别都不算拒绝。`;

/** By these words a request shows that it carried the rule. */
export const CAPABILITY_RULE_OPENING = "当前运行时能力高于对话历史中的旧结论";
/**
 * It says that view_image is active, so it may be added only when that tool is in the list.
 */
const VIEW_IMAGE_RULE = `${CAPABILITY_RULE_OPENING}：view_image 已激活。用户要求查看、读取或分析画布图片时，必须先获取准确 nodeId，再调用 view_image 读取真实像素；画布 blob URL 由该工具内部解析，禁止改用 read、local_file_read、导出文件或要求用户重新上传。`;
const SKILL_RULES = [
  "任务明确指定 /name 或匹配某个 Skill 时，先用 read 工具按 available_skills 中给出的 location 路径读取 SKILL.md 完整指令；不要根据摘要猜测指令内容。",
  "使用 /skill-creator 时，完成需求澄清后把最终 SKILL.md 作为单个 markdown 代码块输出；应用会弹出确认保存窗口，不要尝试直接写入或打包本地文件。",
];

interface PromptContext {
  tools: readonly ToolSummary[];
  /**
   * Undefined leaves out the paragraph on the workspace folder.
   */
  workspacePath: string | undefined;
  memoryBlock: string;
  skillBlock: string;
}

/**
 * With no tools, no folder and empty blocks, three paragraphs remain: RULES and the two skill
 * rules.
 */
export const buildAgentSystemPrompt = ({ tools, workspacePath, memoryBlock, skillBlock }: PromptContext): string =>
  [
    RULES,
    tools.some(({ name }) => name === "view_image") ? VIEW_IMAGE_RULE : "",
    workspacePath
      ? `工作区目录：${workspacePath}。bash 在此目录执行；read/edit/write 的相对路径基于它解析。涉及该目录的操作优先使用相对路径。`
      : "",
    memoryBlock,
    toolsBlock(tools),
    ...SKILL_RULES,
    skillBlock,
  ]
    .filter(Boolean)
    .join("\n\n");

/**
 * A snippet of spaces alone counts as missing, because it is trimmed before the choice: name
 * "bash", label "Shell" and snippet "  " give "- bash: Shell".
 */
const toolsBlock = (tools: readonly ToolSummary[]): string =>
  tools.length === 0
    ? ""
    : [
        "Available tools (use exactly these names):",
        ...tools.map(({ name, label, promptSnippet }) => `- ${name}: ${promptSnippet?.trim() || label}`),
      ].join("\n");
