import { createHash, randomUUID } from "node:crypto";
import { constants, createReadStream } from "node:fs";
import { copyFile, lstat, open, realpath, rename, rm, stat } from "node:fs/promises";
import { dirname, isAbsolute, join, relative, sep, win32 } from "node:path";

export interface FileDigest {
  bytes: number;
  sha256: string;
}

export const nowIso = (): string => new Date().toISOString();
export const hashBytes = (bytes: Uint8Array): string => createHash("sha256").update(bytes).digest("hex");
export const digestBytes = (bytes: Uint8Array): FileDigest => ({ bytes: bytes.length, sha256: hashBytes(bytes) });

export async function digestFile(path: string): Promise<FileDigest> {
  const hash = createHash("sha256");
  let bytes = 0;
  for await (const chunk of createReadStream(path, { highWaterMark: 1 << 20 })) {
    hash.update(chunk);
    bytes += chunk.length;
  }
  return { bytes, sha256: hash.digest("hex") };
}

export const isMissingError = (error: unknown): boolean =>
  error instanceof Error && "code" in error && (error.code === "ENOENT" || error.code === "ENOTDIR");

export async function isRegularFile(path: string): Promise<boolean> {
  try {
    return (await stat(path)).isFile();
  } catch (error) {
    if (isMissingError(error)) return false;
    throw error;
  }
}

/** Readers see the old file or the new one; after a failure nothing is left beside it. */
async function replaceFile(target: string, fill: (temporary: string) => Promise<void>): Promise<void> {
  const temporary = `${target}.${randomUUID()}.tmp`;
  try {
    await fill(temporary);
    await rename(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
}

export const writeAtomic = (target: string, content: Uint8Array | string): Promise<void> =>
  replaceFile(target, async (temporary) => {
    const file = await open(temporary, "wx");
    try {
      await file.writeFile(content);
      // A rename can reach the disk before the content does: after a power cut the file would be empty.
      await file.sync();
    } finally {
      await file.close();
    }
  });

export const copyAtomic = (source: string, target: string): Promise<void> =>
  replaceFile(target, async (temporary) => {
    await copyFile(source, temporary, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
    const file = await open(temporary, "r+");
    await file.sync().finally(() => file.close());
  });

/** The real path of a file that may be copied in. */
export async function importableFile(sourcePath: string): Promise<string> {
  const status = await lstat(sourcePath);
  if (status.isSymbolicLink()) throw new Error(`不允许导入符号链接：${sourcePath}`);
  const path = status.isFile() && (await realpath(sourcePath));
  if (!path || !(await isRegularFile(path))) throw new Error(`只允许导入普通文件：${sourcePath}`);
  return path;
}

export function withinRoot(root: string, path: string): boolean {
  const inside = relative(root, path);
  return inside !== ".." && !inside.startsWith(`..${sep}`) && !isAbsolute(inside);
}

export const pathSegments = (relativePath: string): string[] =>
  relativePath.split(/[\\/]/).filter((segment) => segment !== "" && segment !== ".");

async function realPathOfNearest(path: string): Promise<string> {
  for (let current = path; ; current = dirname(current)) {
    // A link that leads nowhere exists as well, and must not be followed by a later write.
    if (await lstat(current).catch(() => undefined)) return realpath(current);
    if (current === dirname(current)) return current;
  }
}

/** A file below one of the folders, or undefined when the path or a link on its way leads elsewhere. */
export async function resolveInside(
  root: string,
  relativePath: string,
  folders: readonly string[],
): Promise<string | undefined> {
  const normalized = relativePath.replaceAll("\\", "/");
  const segments = pathSegments(relativePath);
  const listed = folders.some((folder) => normalized.startsWith(`${folder}/`));
  if (!listed || segments.includes("..") || isAbsolute(normalized) || win32.isAbsolute(normalized)) return undefined;
  const resolved = join(root, ...segments);
  if (!withinRoot(root, resolved)) return undefined;
  const real = await realPathOfNearest(resolved).catch(() => undefined);
  return real !== undefined && withinRoot(root, real) ? resolved : undefined;
}
