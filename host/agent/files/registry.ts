import { randomUUID } from "node:crypto";
import type { Stats } from "node:fs";
import { readdir, readFile, realpath, stat } from "node:fs/promises";
import { basename, isAbsolute, join } from "node:path";
import { attachmentKindOf } from "#lib/agent/attachment-kinds.ts";
import { composed } from "#lib/composed.ts";
import type { AgentFileDescriptor, AgentFileInput, AgentFileReply, AgentFolderReply } from "#lib/desktop/agent.ts";
import { withinRoot } from "../../assets/files.ts";
import { messageOf } from "../../channels.ts";
import type { SessionFiles, ViewedPicture } from "../canvas/tools/files.ts";
import { mimeTypeOf } from "./mime-types.ts";
import { refuseOwnData } from "./own-data.ts";
import { viewPicture } from "./pictures.ts";

/** Files of a folder that are looked at together: one by one, a large collection of photographs takes a minute. */
const AT_ONCE = 100;
const OVERSIZED_BYTES = 5 * 2 ** 20;

interface Entry extends AgentFileDescriptor {
  /** The content, when it was given with the name. */
  dataUrl?: string;
}

export interface FileRegistry extends SessionFiles {
  read(handle: string): Promise<AgentFileReply>;
  load(handle: string): Promise<Uint8Array>;
  /** Gives each file a handle, in their order. Fails at the first that the agent can't use or may not read. */
  register(files: readonly AgentFileInput[]): Promise<AgentFileDescriptor[]>;
}

/**
 * The files of one session: the agent and the page name them by handles, and only what lies below `root` is read, never
 * the program's own data.
 */
export function createFileRegistry(root: string, ownData: string): FileRegistry {
  const entries = new Map<string, Entry>();

  /** Asked anew at each reading: the path may lead elsewhere by now. */
  async function resolve(path: string, wanted: "file" | "folder"): Promise<{ path: string; found: Stats }> {
    if (!isAbsolute(path)) throw new Error("只允许读取绝对路径");
    const real = await realpath(path);
    if (!withinRoot(await realpath(root).catch(() => root), real)) throw new Error("不允许访问该路径");
    await refuseOwnData(real, ownData);
    const found = await stat(real);
    if (wanted === "folder" && !found.isDirectory()) throw new Error("路径不是文件夹");
    if (wanted === "file" && !found.isFile()) throw new Error("路径不是文件");
    return { path: real, found };
  }

  async function registerOne({ name, mimeType, size, dataUrl, sourcePath }: AgentFileInput) {
    const kind = attachmentKindOf(name, mimeType);
    if (!kind) throw new Error(`不支持的附件类型：${name}`);
    const file: AgentFileDescriptor = {
      handle: randomUUID(),
      name,
      kind,
      mimeType: mimeType || "application/octet-stream",
      size,
    };
    if (sourcePath) {
      const { path, found } = await resolve(sourcePath, "file");
      Object.assign(file, { size: found.size, sourcePath: path });
    }
    entries.set(file.handle, dataUrl ? { ...file, dataUrl } : file);
    return file;
  }

  /** What a folder lists needs no other look at where it leads: that follows when it is read. */
  async function describe(sourcePath: string): Promise<AgentFileDescriptor | undefined> {
    const name = basename(sourcePath);
    const kind = attachmentKindOf(name);
    const found = kind && (await stat(sourcePath).catch(() => undefined));
    if (!found) return undefined;
    const mimeType = mimeTypeOf(kind, name);
    return { handle: randomUUID(), name: composed(name), kind, mimeType, size: found.size, sourcePath };
  }

  function entryOf(handle: string): Entry {
    const entry = entries.get(handle);
    if (!entry) throw new Error("附件句柄不存在或已过期");
    return entry;
  }

  async function pathOf({ sourcePath }: AgentFileDescriptor): Promise<string> {
    if (!sourcePath) throw new Error("附件内容不可读取");
    return (await resolve(sourcePath, "file")).path;
  }

  async function readBytes({ dataUrl, ...file }: Entry): Promise<Buffer> {
    if (!dataUrl) return readFile(await pathOf(file));
    const [prefix = ""] = /^data:[^,]*;base64,/.exec(dataUrl) ?? [];
    if (!prefix) throw new Error("附件 dataUrl 格式无效");
    return Buffer.from(dataUrl.slice(prefix.length), "base64");
  }

  return {
    async register(files) {
      const registered: AgentFileDescriptor[] = [];
      for (const file of files) registered.push(await registerOne(file));
      return registered;
    },

    read: (handle): Promise<AgentFileReply> =>
      answered(async () => {
        const { dataUrl, ...file } = entryOf(handle);
        const content = dataUrl ?? `data:${file.mimeType};base64,${(await readBytes(file)).toString("base64")}`;
        return { ok: true, file: { ...file, dataUrl: content } };
      }),

    find: (handle) =>
      answered(async () => {
        const { dataUrl, ...file } = entryOf(handle);
        if (!dataUrl) await pathOf(file);
        return { ok: true, file };
      }),

    load: async (handle) => readBytes(entryOf(handle)),

    listFolder: (folder, recursive, signal): Promise<AgentFolderReply> =>
      answered(async () => {
        const files: AgentFileDescriptor[] = [];
        for await (const names of filesIn((await resolve(folder, "folder")).path, recursive)) {
          // A whole home folder takes long, and a run that is stopped waits for its tools.
          signal?.throwIfAborted();
          files.push(...(await Promise.all(names.map(describe))).filter((file) => file !== undefined));
        }
        for (const file of files) entries.set(file.handle, file);
        return { ok: true, files };
      }),

    async viewPicture(handle): Promise<ViewedPicture | { error: string }> {
      try {
        const entry = entryOf(handle);
        if (entry.kind !== "image") {
          return { error: `不支持的附件类型：${entry.kind}（仅 image 支持视觉预览）` };
        }
        const original = await readBytes(entry);
        const { bytes, ...view } = await viewPicture(original);
        return {
          ...view,
          base64: Buffer.from(bytes).toString("base64"),
          sizeBytes: bytes.length,
          oversized: original.length > OVERSIZED_BYTES,
        };
      } catch (failure) {
        return { error: messageOf(failure) };
      }
    },
  };
}

const answered = async <T>(answer: () => Promise<T>): Promise<T | { ok: false; error: string }> => {
  try {
    return await answer();
  } catch (failure) {
    return { ok: false, error: messageOf(failure) };
  }
};

/** As the folders list them, some at a time, each sub-folder where it stands. Links are left out. */
async function* filesIn(folder: string, recursive: boolean): AsyncGenerator<string[]> {
  let files: string[] = [];
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    const isFolder = recursive && entry.isDirectory();
    if (entry.isFile()) files.push(path);
    if (isFolder || files.length === AT_ONCE) {
      yield files;
      files = [];
    }
    if (isFolder) yield* filesIn(path, true);
  }
  yield files;
}
