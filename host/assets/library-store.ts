/*
 * Keeps asset files in one folder together with a manifest that lists them. Whatever changes the
 * library goes through one queue, so that each task reads the manifest, changes it and finishes
 * before the next begins; listing and reading go past the queue. New, replaced and outwardly
 * changed files are told to the listeners. The first `watch` starts a folder watcher, which feeds
 * `refresh` until `close`.
 */
import { randomUUID } from "node:crypto";
import { mkdir, realpath } from "node:fs/promises";
import { join } from "node:path";
import {
  classifyLibraryAsset,
  LIBRARY_DIRECTORIES,
  mimeTypeForName,
  sanitizeProjectAssetFileName,
} from "#lib/assets/names.ts";
import type {
  AssetReadResult,
  AssetStatResult,
  LibraryAssetChange,
  LibraryAssetCommit,
  LibraryAssetImportInput,
  LibraryAssetKind,
  LibraryAssetList,
  LibraryAssetRecord,
  LibraryAssetWriteInput,
} from "#lib/assets/records.ts";
import { composed } from "#lib/composed.ts";
import { SerialQueues } from "#lib/serial-queues.ts";
import type { LibraryFileAssetRef } from "../../web/src/types/media.ts";
import { rm } from "../busy-files.ts";
import {
  addFile,
  type FolderRules,
  findFile,
  findRecord,
  listedFiles,
  observeFile,
  openFound,
  replaceFile,
  resolveAssetPath,
  statFound,
} from "./asset-folder.ts";
import {
  type ArrivedFile,
  arrivalName,
  arrive,
  type FileDigest,
  importableFile,
  type NewFile,
  newFileFromArrived,
  newFileFromBytes,
  newFileFromCopy,
  nowIso,
  removeLeftovers,
} from "./files.ts";
import { watchFolder } from "./folder-watcher.ts";
import { MANIFEST_DIRECTORY, readLibraryManifest, writeManifest } from "./manifest.ts";

/**
 * The path or id concerned is put right after a text, as `remove` does with `unlisted`; hence the
 * colon at the end.
 */
const LIBRARY_FILES: FolderRules = {
  folders: [...Object.values(LIBRARY_DIRECTORIES), MANIFEST_DIRECTORY],
  texts: {
    outside: "素材库目录之外的相对路径：",
    taken: "目标文件已被其他素材占用，拒绝覆盖：",
    unlisted: "不在素材索引中：",
    otherPath: "素材路径不匹配：",
  },
};

type Listener = (event: LibraryAssetChange) => void;
type Added = Omit<LibraryAssetWriteInput, "bytes"> & { kind: LibraryAssetKind };

const refFromRecord = ({ assetId, relativePath, revision }: LibraryAssetRecord): LibraryFileAssetRef => ({
  backend: "library-file",
  assetId,
  relativePath,
  revision,
});

export type LibraryAssetStore = ReturnType<typeof createLibraryAssetStore>;

export function createLibraryAssetStore({ root }: { root: string }) {
  const queues = new SerialQueues();
  const listeners = new Set<Listener>();
  let stopWatching: (() => void) | undefined;

  async function ensure(): Promise<string> {
    // A file in the folder's place is told of in the same words as any other unusable folder.
    await mkdir(root, { recursive: true }).catch((error: NodeJS.ErrnoException) => {
      throw error.code === "EEXIST" || error.code === "ENOTDIR" ? new Error(`素材库目录不可用：${root}`) : error;
    });
    // Files are later checked against this folder by their real paths. If the root were itself
    // reached through a link and left unresolved, its own files would seem to lie outside, and
    // `removeLeftovers` would do nothing.
    return realpath(root);
  }

  // One queue name for all tasks keeps two of them from reading the same manifest and overwriting
  // each other's change. The folder is ensured anew for each task, as it may have gone since the
  // last.
  const run = <T>(task: (library: string) => Promise<T>): Promise<T> =>
    queues.run("library", async () => task(await ensure()));

  const emit = (event: LibraryAssetChange) => {
    // Goes through a copy, so listeners may come or go while an event is being told.
    for (const listener of [...listeners]) listener(event);
  };

  // To be called from within `run`, as it reads the manifest and then changes it. `create` gets
  // the final path and starts the new file for it.
  async function add(
    library: string,
    input: Added,
    create: (target: string) => NewFile | Promise<NewFile>,
  ): Promise<LibraryAssetCommit> {
    const { name, kind, mimeType, title, tags = [], source, note, createdAt, updatedAt } = input;
    const assetId = input.assetId || randomUUID();
    const relativePath = `${LIBRARY_DIRECTORIES[kind]}/${sanitizeProjectAssetFileName(name, assetId)}`;
    const manifest = await readLibraryManifest(library);
    const place = { assetId, relativePath };
    // Called once the digest is known. An empty `source` or `note` adds no field at all, and
    // missing dates become the time of the change.
    const describe = (digest: FileDigest, now: string): LibraryAssetRecord => ({
      backend: "library-file",
      assetId,
      relativePath,
      revision: 1,
      originalName: composed(name),
      kind,
      mimeType: mimeType || "application/octet-stream",
      ...digest,
      title,
      tags,
      ...(source && { source }),
      ...(note && { note }),
      createdAt: createdAt || now,
      updatedAt: updatedAt || now,
    });
    // Dates are compared as text, which follows time as long as they share one ISO format in UTC.
    // A record of 2020-01-02 gives way to an update of 2020-01-03, or of the same moment. For one
    // of 2020-01-01 nothing is found, and `addFile` meets the id that is taken.
    const known = updatedAt && findRecord(manifest, (one) => one.assetId === assetId && one.updatedAt <= updatedAt);
    const record = known
      ? await replaceFile(LIBRARY_FILES, library, manifest, known, create, describe)
      : await addFile(LIBRARY_FILES, library, manifest, place, create, describe);
    // Reached only after the file and its record are in place: a failed write is not told.
    emit({ type: "changed", record });
    return { record, ref: refFromRecord(record) };
  }

  async function find(ref: LibraryFileAssetRef) {
    const library = await ensure();
    return findFile(LIBRARY_FILES, library, await readLibraryManifest(library), ref);
  }

  const missing = new Set<string>();

  /** Brings the record of a file up to date, and tells of the change. */
  async function refresh({ relativePath }: Pick<LibraryFileAssetRef, "relativePath">): Promise<void> {
    const seen = await run(async (library) =>
      observeFile(LIBRARY_FILES, library, await readLibraryManifest(library), relativePath, missing),
    );
    if (!seen) return;
    const { type, record } = seen;
    // A missing file is told by its ref alone, while a change brings the whole record.
    emit(type === "changed" ? { type, record } : { type, ref: refFromRecord(record) });
  }

  function startWatching(library: string): () => void {
    // The slash keeps a folder such as "texts-old" from passing for "texts". The watcher covers
    // the whole library, so this also drops changes to the manifest.
    const folders = Object.values(LIBRARY_DIRECTORIES).map((folder) => `${folder}/`);
    // Not waited for: watching starts at once, and a failed clearing doesn't matter to it.
    removeLeftovers(library).catch(() => undefined);
    return watchFolder(library, library, (relativePath) => {
      if (folders.some((folder) => relativePath.startsWith(folder))) refresh({ relativePath }).catch(() => undefined);
    });
  }

  const write = (input: Omit<LibraryAssetWriteInput, "bytes">, create: (target: string) => NewFile) =>
    run((library) => add(library, { ...input, kind: classifyLibraryAsset(input.name, input.mimeType) }, create));

  return {
    ensure,

    async list(): Promise<LibraryAssetList> {
      const manifest = await readLibraryManifest(await ensure());
      const { legacyMigratedAt } = manifest;
      return { assets: listedFiles(manifest), ...(legacyMigratedAt && { legacyMigratedAt }) };
    },

    async write({ bytes, ...input }: LibraryAssetWriteInput): Promise<LibraryAssetCommit> {
      if (!(bytes instanceof Blob)) return write(input, (target) => newFileFromBytes(target, bytes));
      // A blob is first streamed to a temporary file in the library, before the queue is entered,
      // so a long film doesn't hold up other changes. From there it is only renamed into place.
      const path = join(await ensure(), arrivalName());
      return arrive(path, bytes, (file) => write(input, (target) => newFileFromArrived(target, file)));
    },

    /** The same for a file that lies in the library's folder already. */
    writeArrived: (input: Omit<LibraryAssetWriteInput, "bytes">, file: ArrivedFile): Promise<LibraryAssetCommit> =>
      write(input, (target) => newFileFromArrived(target, file)),

    /** Where a file may arrive, piece by piece. What is left there after a crash is cleared away. */
    arrivalPath: async (): Promise<string> => join(await ensure(), arrivalName()),

    locate: find,
    refresh,

    /** The name tells of the type, unless that is given. */
    importPath: ({
      sourcePath,
      mimeType,
      ...input
    }: LibraryAssetImportInput & { mimeType?: string }): Promise<LibraryAssetCommit> =>
      run(async (library) => {
        const source = await importableFile(sourcePath);
        // Taken from the path as given, with either kind of slash: "C:\films\a.mp4" gives "a.mp4".
        const name = sourcePath.split(/[\\/]/).at(-1) || "asset";
        // Judged by the given type, before one is looked up by name below; without it only the
        // name counts.
        const kind = classifyLibraryAsset(name, mimeType ?? "");
        const described = { ...input, name, kind, mimeType: mimeType || mimeTypeForName(name) };
        return add(library, described, (target) => newFileFromCopy(target, source));
      }),

    read: async ({ ref }: { ref: LibraryFileAssetRef }): Promise<AssetReadResult<LibraryAssetRecord>> =>
      openFound(await find(ref)),

    stat: async ({ ref }: { ref: LibraryFileAssetRef }): Promise<AssetStatResult<LibraryAssetRecord>> =>
      statFound(await find(ref)),

    remove: (assetId: string): Promise<void> =>
      run(async (library) => {
        const manifest = await readLibraryManifest(library);
        const known = findRecord(manifest, (record) => record.assetId === assetId);
        if (!known) throw new Error(`${LIBRARY_FILES.texts.unlisted}${assetId}`);
        // The list goes first. If this fails, the file is still there and listed; if deleting
        // fails afterwards, an unlisted file stays behind, but no record without a file.
        await writeManifest(library, { ...manifest, assets: manifest.assets.filter((record) => record !== known) });
        await resolveAssetPath(LIBRARY_FILES, library, known.relativePath)
          .then((path) => rm(path, { force: true }))
          .catch(() => undefined);
      }),

    markLegacyMigrated: (): Promise<void> =>
      run(async (library) => {
        const manifest = await readLibraryManifest(library);
        // A second call writes nothing, so the date of the first stays.
        if (!manifest.legacyMigratedAt) await writeManifest(library, { ...manifest, legacyMigratedAt: nowIso() });
      }),

    /** The watcher stays when its listeners go; only `close` ends it. */
    async watch(listener: Listener): Promise<() => void> {
      const library = await ensure();
      // Nothing is awaited between the check and the assignment, so two calls at the same time
      // share one watcher.
      stopWatching ??= startWatching(library);
      listeners.add(listener);
      return () => listeners.delete(listener);
    },

    async close(): Promise<void> {
      // Clearing the field lets a later `watch` start a new watcher. Tasks still in the queue
      // aren't waited for; they finish with nobody to tell.
      stopWatching?.();
      stopWatching = undefined;
      listeners.clear();
    },
  };
}
