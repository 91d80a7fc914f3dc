import { isUtf8 } from "node:buffer";
import { constants } from "node:fs";
import { access, chmod, mkdir, readFile, realpath, stat } from "node:fs/promises";
import type { ToolDefinition } from "@earendil-works/pi-coding-agent";
import { isMissingError, publish, stageContent, withinRoot } from "../assets/files.ts";

/** A text is split into its lines: with more, the host stands still for seconds and its memory fills. */
const LARGEST_BYTES = 50 * 2 ** 20;

/** The agent reads without asking, and what it reads goes to a service: the program's own data hold the user's keys. */
export async function refuseKeys(path: string, keys: string): Promise<void> {
  const real = await realpath(path);
  if (withinRoot(await realpath(keys).catch(() => keys), real)) throw new Error("不允许访问该路径");
}

/** Pipes and devices never end. */
async function checkReadable(path: string, keys: string, mode = constants.R_OK): Promise<void> {
  await access(path, mode);
  await refuseKeys(path, keys);
  const found = await stat(path);
  if (!found.isFile()) throw new Error("路径不是文件");
  if (found.size > LARGEST_BYTES) throw new Error("文件超过 50 MB，请用 bash 只读取需要的部分");
}

/** The file is the old one or the new one, also on a full disk. It stays as executable, and behind its link, as it was. */
async function replaceFile(path: string, content: string): Promise<void> {
  const target = await realpath(path).catch(() => path);
  const before = await stat(target).catch((error) => {
    if (!isMissingError(error)) throw error;
  });
  if (before && !before.isFile()) throw new Error("路径不是文件");
  const staged = await stageContent(target, content);
  if (before) await chmod(staged.path, before.mode);
  await publish(staged);
}

/** Read as UTF-8 and written again, a text of another encoding would lose its letters. */
async function readText(path: string): Promise<Buffer> {
  const bytes = await readFile(path);
  if (!isUtf8(bytes)) throw new Error("文件不是 UTF-8 编码，无法编辑");
  return bytes;
}

/** The runtime's own tools for files, over these operations. They take the place of those of the same names. */
export async function createFileTools(cwd: string, keys: string): Promise<ToolDefinition[]> {
  const runtime = await import("@earendil-works/pi-coding-agent");
  const writeFile = replaceFile;
  return [
    runtime.createReadToolDefinition(cwd, {
      operations: {
        access: (path) => checkReadable(path, keys),
        readFile,
        detectImageMimeType: runtime.detectSupportedImageMimeTypeFromFile,
      },
    }),
    runtime.createEditToolDefinition(cwd, {
      operations: {
        access: (path) => checkReadable(path, keys, constants.R_OK | constants.W_OK),
        readFile: readText,
        writeFile,
      },
    }),
    runtime.createWriteToolDefinition(cwd, {
      operations: { mkdir: async (folder) => void (await mkdir(folder, { recursive: true })), writeFile },
    }),
  ] as unknown as ToolDefinition[];
}
