/*
 * Lets the agent list local files, look at them and put them on the canvas, addressing single
 * files by handle instead of path. The reading and importing tools first resolve the handle
 * through SessionFiles and turn a refusal into text or skip it. Pictures take a second step that
 * yields the image data, while other kinds are answered with a line of facts. Importing passes the
 * resolved descriptor to importFile.
 */
import type { ToolDefinition } from "@earendil-works/pi-coding-agent";
import type { AgentFileDescriptor, AgentFolderReply } from "#lib/desktop/agent.ts";
import { formatBytes } from "./sizes.ts";
import { type CanvasTools, defineTool, fields, filledText, flag, listOf, oneOf, pictureResult, text } from "./tool.ts";

/** A picture in a form that models can read. */
export interface ViewedPicture {
  mimeType: string;
  base64: string;
  /** 0 when nobody could read it. */
  width: number;
  height: number;
  sizeBytes: number;
  /** Scaled or packed anew. */
  transformed: boolean;
  /** The file itself has more than 5 MiB. */
  oversized: boolean;
}
/** The files that a session knows by their handles. None of these fails. */
export interface SessionFiles {
  /** What a file is, as long as it can be read. */
  find(handle: string): Promise<{ ok: true; file: AgentFileDescriptor } | { ok: false; error: string }>;
  /**
   * Failure comes back in the reply, so callers test ok before they read files.
   */
  listFolder(path: string, recursive: boolean, signal?: AbortSignal): Promise<AgentFolderReply>;
  /**
   * The two results are told apart by the presence of an error key; a ViewedPicture must therefore
   * not gain a field of that name.
   */
  viewPicture(handle: string): Promise<ViewedPicture | { error: string }>;
}

export function createAttachmentTools(files: SessionFiles, importFile: CanvasTools["importFile"]) {
  const read: ToolDefinition = defineTool<{ handle: string; mode?: "view" | "meta" }>({
    name: "local_file_read",
    label: "读取本地附件",
    description:
      "读取当前会话中已注册的本地附件。必须使用附件句柄，不接受任意路径。mode 默认 view：image 走视觉通道返回 typed image block（不返回 base64 文本，避免吃光 context），其他类型返回元数据说明已上画布；mode=meta 仅返回元数据。",
    promptSnippet: "通过 handle 读取本会话已注册的本地附件（图片/视频/PDF/GLB）。",
    parameters: fields({ handle: text(), mode: oneOf(["view", "meta"]) }, ["handle"]),
    async run({ handle, mode }) {
      const reply = await files.find(handle);
      if (!reply.ok) return `读取附件失败：${reply.error}`;
      const { file } = reply;
      // An absent mode means view, so a picture is shown unless meta is asked for. Other kinds end
      // here whatever the mode.
      if (file.kind !== "image" || mode === "meta") return describe(file);
      const view = await files.viewPicture(handle);
      // The file was found even though its picture could not be read, so the reply still carries
      // the facts about it.
      if ("error" in view) return `读取图片失败：${view.error}\n${describe(file)}`;
      // Keeps the base64 data out of the image facts, so it reaches pictureResult as its own
      // argument and not as part of the text.
      const { base64, ...image } = view;
      const scaled = image.transformed ? "（已自动降采样/重压）" : "";
      const warning = image.oversized
        ? `\n[warning] 原图 ${formatBytes(file.size)} 超过 5MB，建议让用户先用画布导出更小的版本。`
        : "";
      // The size in the text is that of the picture as delivered, while the warning above quotes
      // the size of the file itself. A shrunk picture can thus show two different sizes.
      return pictureResult(`${describe({ ...file, size: image.sizeBytes }, image)}${scaled}${warning}`, base64, image);
    },
  });

  const folder = defineTool<{ path: string; recursive?: boolean }>({
    name: "local_folder_list",
    label: "列出本地文件夹",
    description: "列出用户提供的本地文件夹中的受支持附件（图片、视频、音频、PDF、文档、GLB、文本），默认递归。",
    promptSnippet: "扫描本地目录中受支持的附件并注册到当前会话。",
    parameters: fields({ path: text("文件夹绝对路径"), recursive: flag() }, ["path"]),
    // The default is applied here as well, so leaving recursive out scans subfolders. The signal
    // is handed on so that a long scan can be cancelled.
    async run({ path, recursive = true }, signal) {
      const reply = await files.listFolder(path, recursive, signal);
      return reply.ok ? JSON.stringify(reply.files) : `读取文件夹失败：${reply.error}`;
    },
  });

  const place = defineTool<{ handle: string }>({
    name: "canvas_import_attachment",
    label: "导入附件到白板",
    description: "把当前会话中的本地附件导入白板。导入后会按类型生成 Image、Video、PDF/File 或 3D 节点。",
    promptSnippet: "把已注册的本地附件按类型创建为画布节点（Image/Video/PDF/File/3D）。",
    parameters: fields({ handle: text() }, ["handle"]),
    changes: true,
    async run({ handle }) {
      const reply = await files.find(handle);
      if (!reply.ok) return `导入附件失败：${reply.error}`;
      importFile(reply.file);
      return `已将 ${reply.file.name} 导入白板`;
    },
  });

  const placePictures = defineTool<{ handles: string[] }>({
    name: "canvas_create_attachment_nodes",
    label: "从附件创建图片节点",
    description:
      "把会话中已注册的附件（用 local_file_read 看到的 handle）一次性导入白板为图片节点。每个 handle 必须是 image 类型；新节点的 id 用 canvas_get_state 获取，可传给 canvas_generate_node.referenceNodeIds 作为生成参考。",
    promptSnippet: "把会话中已注册的附件 (handle) 一次性导入白板为图片节点。",
    parameters: fields({ handles: listOf(filledText(), { minItems: 1 }) }, ["handles"]),
    changes: true,
    async run({ handles }) {
      let count = 0;
      for (const handle of handles) {
        const reply = await files.find(handle);
        // Unknown handles and files that are not pictures are passed over without ending the loop.
        // Three handles of which one is a PDF import two pictures, and the reply says 2.
        if (!reply.ok || reply.file.kind !== "image") continue;
        importFile(reply.file);
        count += 1;
      }
      return `已导入 ${count} 张附件到白板`;
    },
  });

  return { read, folder, place, placePictures };
}

const HINTS: Partial<Record<AgentFileDescriptor["kind"], string>> = {
  pdf: "PDF 已上画布节点；请用 PDF 阅读器查看或要求用户抽取关键页文本（当前工具不支持 PDF 文本提取）。",
  video: "视频已上画布节点；当前工具不支持抽帧，请用画布播放器预览。",
  glb: "3D 模型已上画布节点；当前工具不支持 GLB manifest 解析，请在 3D 视图中查看。",
};
/**
 * The pixel size is optional: callers without a picture leave it out, and a width or height of 0
 * hides it, since 0 stands for an unreadable size. A known kind of file adds its hint on a second
 * line.
 */
function describe({ name, kind, size }: AgentFileDescriptor, { width = 0, height = 0 } = {}): string {
  const pixels = width && height ? ` ${width}x${height}` : "";
  const hint = HINTS[kind];
  return `${name} (${kind}, ${formatBytes(size)}${pixels})${hint ? `\n${hint}` : ""}`;
}
