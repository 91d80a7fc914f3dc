import { isUtf8 } from "node:buffer";
import { constants } from "node:fs";
import { access, chmod, chown, mkdir, readFile, readlink, realpath, stat } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import type { ToolDefinition } from "@earendil-works/pi-coding-agent";
import { HEAD_BYTES, orientationOf } from "#lib/pictures.ts";
import { isMissingError, publish, readBeginning, stageContent } from "../assets/files.ts";
import { refuseOwnData } from "./files/own-data.ts";
import { viewPicture } from "./files/pictures.ts";

/** A text is split into its lines: with more, the host stands still for seconds and its memory fills. */
const LARGEST_BYTES = 50 * 2 ** 20;
const unsuitable = () => new Error("只支持 50 MB 以内的普通文件；其他内容请用 bash 读取或修改需要的部分");

/** Pipes and devices never end. */
async function checkFile(path: string, ownData: string, mode = constants.R_OK): Promise<void> {
  await access(path, mode);
  await refuseOwnData(path, ownData);
  const found = await stat(path);
  if (!found.isFile() || found.size > LARGEST_BYTES) throw unsuitable();
}

/** Read as UTF-8 and written again, a text of another encoding would lose its letters. */
async function readText(path: string): Promise<Buffer> {
  const bytes = await readFile(path);
  if (!isUtf8(bytes)) throw new Error("文件不是 UTF-8 编码，未作修改；请用 bash 按原编码修改");
  return bytes;
}

/** A photo that asks to be turned becomes a JPEG that needn't: models see the pixels as they lie in the file. */
async function readUpright(path: string): Promise<Buffer> {
  const bytes = await readFile(path);
  return orientationOf(bytes) > 1 ? Buffer.from((await viewPicture(bytes)).bytes) : bytes;
}

/** The file that a path leads to, also when it isn't there yet. */
async function behindLinks(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    if (!isMissingError(error)) throw error;
    const next = await readlink(path).catch(() => undefined);
    return next === undefined ? path : behindLinks(resolve(await realpath(dirname(path)), next));
  }
}

/** The file is the old one or the new one, also on a full disk. It keeps its owner and mode, and its links lead to it. */
async function replaceFile(path: string, content: string): Promise<void> {
  const target = await behindLinks(path);
  const before = await stat(target).catch((error) => {
    if (!isMissingError(error)) throw error;
  });
  if (!before) return publish(await stageContent(target, content));
  if (!before.isFile()) throw unsuitable();
  await access(target, constants.W_OK);
  const mode = before.mode & 0o7777;
  const staged = await stageContent(target, content, mode);
  // Not every disk knows them.
  await chown(staged.path, before.uid, before.gid).catch(() => {});
  await chmod(staged.path, mode).catch(() => {});
  await publish(staged);
}

/** The runtime's own tools for files, over these operations. They take the place of those of the same names. */
export async function createFileTools(cwd: string, ownData: string): Promise<ToolDefinition[]> {
  const runtime = await import("@earendil-works/pi-coding-agent");
  return [
    runtime.createReadToolDefinition(cwd, {
      operations: {
        access: (path) => checkFile(path, ownData),
        readFile: readUpright,
        async detectImageMimeType(path) {
          const type = await runtime.detectSupportedImageMimeTypeFromFile(path);
          return type && orientationOf(await readBeginning(path, HEAD_BYTES)) > 1 ? "image/jpeg" : type;
        },
      },
    }),
    runtime.createEditToolDefinition(cwd, {
      operations: {
        access: (path) => checkFile(path, ownData, constants.R_OK | constants.W_OK),
        readFile: readText,
        writeFile: replaceFile,
      },
    }),
    runtime.createWriteToolDefinition(cwd, {
      operations: { mkdir: async (folder) => void (await mkdir(folder, { recursive: true })), writeFile: replaceFile },
    }),
  ] as unknown as ToolDefinition[];
}
