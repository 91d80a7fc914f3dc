import { createHash, randomUUID } from "node:crypto";
import { constants, createReadStream, type Stats } from "node:fs";
import { chmod, copyFile, lstat, open, realpath, stat, writeFile } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, relative, sep, win32 } from "node:path";
import { pipeline } from "node:stream/promises";
import { rename, rm } from "../busy-files.ts";
import { filesBelow } from "../files-below.ts";

export interface FileDigest {
  bytes: number;
  sha256: string;
}

export const nowIso = (): string => new Date().toISOString();
export const hashBytes = (bytes: Uint8Array): string => createHash("sha256").update(bytes).digest("hex");
export const digestBytes = (bytes: Uint8Array): FileDigest => ({ bytes: bytes.length, sha256: hashBytes(bytes) });

/** Of the whole file, or of so many bytes of it. */
export async function digestFile(path: string, length = Number.POSITIVE_INFINITY): Promise<FileDigest> {
  const hash = createHash("sha256");
  let bytes = 0;
  if (length === 0) return digestBytes(new Uint8Array());
  for await (const chunk of createReadStream(path, { end: length - 1, highWaterMark: 1 << 20 })) {
    hash.update(chunk);
    bytes += chunk.length;
  }
  return { bytes, sha256: hash.digest("hex") };
}

/** The first bytes of a file, as many as there are. */
export async function readBeginning(path: string, length: number): Promise<Uint8Array> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}

export const isMissingError = (error: unknown): boolean =>
  error instanceof Error && "code" in error && (error.code === "ENOENT" || error.code === "ENOTDIR");

export const isMissing = (path: string): Promise<boolean> => stat(path).then(() => false, isMissingError);

async function statIfThere(path: string): Promise<Stats | undefined> {
  try {
    return await stat(path);
  } catch (error) {
    if (isMissingError(error)) return undefined;
    throw error;
  }
}
export const isRegularFile = async (path: string): Promise<boolean> => (await statIfThere(path))?.isFile() ?? false;
export async function sizeOfFile(path: string): Promise<number | undefined> {
  const found = await statIfThere(path);
  return found?.isFile() ? found.size : undefined;
}

/** Changes with every write to a file, and stays through a rename. */
export const stampOf = ({ ino, size, mtimeMs }: Stats): string => `${ino}:${size}:${mtimeMs}`;

/** What was written last: the system tells of each own write several times, and none needs to be read again. */
const written = new Map<string, { stamp: string; digest: FileDigest }>();
const WRITTEN_LIMIT = 1000;

function rememberDigest(path: string, stamp: string, digest: FileDigest): void {
  written.set(path, { stamp, digest });
  const [oldest] = written.keys();
  if (written.size > WRITTEN_LIMIT && oldest !== undefined) written.delete(oldest);
}

/** The digest of a regular file; "missing" when there is none, "changing" when it was written to while it was read. */
export async function digestAtRest(path: string): Promise<FileDigest | "missing" | "changing"> {
  const before = await statIfThere(path);
  if (!before?.isFile()) return "missing";
  const stamp = stampOf(before);
  const known = written.get(path);
  if (known?.stamp === stamp) return known.digest;
  const digest = await digestFile(path).catch((error) => {
    if (!isMissingError(error)) throw error;
  });
  const after = await statIfThere(path);
  return digest && after && stampOf(after) === stamp ? digest : "changing";
}

/** Beside its target. With all of a long name before it, no disk would take it. */
const temporaryPath = (target: string): string =>
  join(dirname(target), `${basename(target).slice(0, 50)}.${randomUUID()}.tmp`);
export const isTemporary = (path: string): boolean => /\.[0-9a-f-]{36}\.tmp$/.test(path);
/** For a file on its way from elsewhere. */
export const arrivalName = (): string => `arriving.${randomUUID()}.tmp`;
const remove = (path: string): Promise<void> => rm(path, { force: true }).catch(() => undefined);

const DAY = 86_400_000;

/**
 * A program that was killed leaves half a film behind. What is younger than a day may still be being written. Links
 * lead to files of others.
 */
export async function removeLeftovers(folder: string): Promise<void> {
  if ((await realpath(folder)) !== folder) return;
  for await (const path of filesBelow(folder)) {
    if (!isTemporary(path)) continue;
    const found = await statIfThere(path);
    if (found && found.mtimeMs < Date.now() - DAY) await remove(path);
  }
}

/** A whole file, flushed to disk, beside the place that it is for. */
export interface StagedFile {
  path: string;
  target: string;
  stamp: string;
}

async function stage(target: string, fill: (path: string) => Promise<void>): Promise<StagedFile> {
  const path = temporaryPath(target);
  try {
    await fill(path);
    return { path, target, stamp: stampOf(await stat(path)) };
  } catch (error) {
    await remove(path);
    throw error;
  }
}

/** Flushed, because a rename can reach the disk before the content: after a power cut the file would be empty. */
export const stageContent = (target: string, content: Uint8Array | string, mode = 0o666): Promise<StagedFile> =>
  stage(target, (path) => writeFile(path, content, { flag: "wx", flush: true, mode }));

export const stageCopy = (target: string, source: string): Promise<StagedFile> =>
  stage(target, async (path) => {
    await copyFile(source, path, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
    // The copy of a read-only file is read-only too: it could be neither flushed nor edited.
    await chmod(path, (await stat(path)).mode | 0o200);
    const file = await open(path, "r+");
    await file.sync().finally(() => file.close());
  });

/** For a whole file, flushed already: it is moved. The folder for it may have gone to another disk meanwhile. */
export async function stageMoved(target: string, source: string): Promise<StagedFile> {
  try {
    return await stage(target, (path) => rename(source, path));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
    return stageCopy(target, source);
  }
}

export async function publish({ path, target }: StagedFile): Promise<void> {
  try {
    await rename(path, target);
  } catch (error) {
    await remove(path);
    throw error;
  }
}

/** Readers see the old file or the new one; after a failure nothing is left beside it. */
export const writeAtomic = async (target: string, content: Uint8Array | string): Promise<void> =>
  publish(await stageContent(target, content));

/** A file on its way to its place. Its digest is known before it is flushed. */
export interface NewFile {
  digest: FileDigest;
  staged: Promise<StagedFile>;
}

export const newFileFromBytes = (target: string, bytes: Uint8Array): NewFile => ({
  digest: digestBytes(bytes),
  staged: stageContent(target, bytes),
});

/** A file that came from elsewhere and lies ready beside its folder. */
export interface ArrivedFile {
  path: string;
  digest: FileDigest;
}

/** The disk takes many small pieces at once: with one after the other, a film takes twice as long. */
const WAITING_BYTES = 1 << 22;

/** Lets a file arrive at this path, from where it is taken to its place. Nothing of it stays when that fails. */
export async function arrive<T>(path: string, content: Blob, take: (file: ArrivedFile) => Promise<T>): Promise<T> {
  const hash = createHash("sha256");
  let bytes = 0;
  async function* pieces() {
    for await (const piece of content.stream()) {
      hash.update(piece);
      bytes += piece.length;
      yield piece;
    }
  }
  // Open before the first piece: a stream that opens it by itself can still do so after a failure has cleared it away.
  const file = await open(path, "wx");
  try {
    await pipeline(pieces, file.createWriteStream({ flush: true, highWaterMark: WAITING_BYTES }));
    if (bytes !== content.size) throw new Error("The file is cut off");
    return await take({ path, digest: { bytes, sha256: hash.digest("hex") } });
  } finally {
    await remove(path);
  }
}

export const newFileFromArrived = (target: string, { path, digest }: ArrivedFile): NewFile => ({
  digest,
  staged: stageMoved(target, path),
});

export async function newFileFromCopy(target: string, source: string): Promise<NewFile> {
  const staged = await stageCopy(target, source);
  try {
    return { digest: await digestFile(staged.path), staged: Promise.resolve(staged) };
  } catch (error) {
    await remove(staged.path);
    throw error;
  }
}

/** Puts a file in place together with the list that names it: both are flushed at once, and appear or neither does. */
export async function publishListed({ digest, staged }: NewFile, stagedList: Promise<StagedFile>): Promise<void> {
  const [file, list] = await Promise.allSettled([staged, stagedList]);
  if (file.status === "rejected" || list.status === "rejected") {
    for (const one of [file, list]) if (one.status === "fulfilled") await remove(one.value.path);
    throw [file, list].find((one) => one.status === "rejected")?.reason;
  }
  const { target, stamp } = file.value;
  try {
    await publish(file.value);
    rememberDigest(target, stamp, digest);
    await publish(list.value);
  } catch (error) {
    await Promise.all([target, list.value.path].map(remove));
    throw error;
  }
}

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
