/*
 * Keeps the files of projects in their workspace folders, each with a record in the manifest
 * there. New files pass through `add`, which gives them a fresh id, and returning ones through
 * `restore`, which keeps the old id. Both do their manifest work inside one turn of the
 * workspace's queue, so two writers can't work from the same old list. Lookups read the manifest
 * without a turn and take one only to bring a record up to date. Beside this, one watcher for each
 * watched project turns changes on disk into events for its listeners.
 */
import { randomUUID } from "node:crypto";
import { mkdir, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { classifyProjectAsset, projectAssetDirectory, sanitizeProjectAssetFileName } from "#lib/assets/names.ts";
import type {
  AssetReadResult,
  AssetStatResult,
  ProjectAssetChange,
  ProjectAssetCommit,
  ProjectAssetImportPathInput,
  ProjectAssetReadInput,
  ProjectAssetRecord,
  ProjectAssetRestoreInput,
  ProjectAssetWriteInput,
} from "#lib/assets/records.ts";
import { composed } from "#lib/composed.ts";
import { SerialQueues } from "#lib/serial-queues.ts";
import type { ProjectFileAssetRef } from "../../web/src/types/media.ts";
import {
  addFile,
  type FolderRules,
  findFile,
  findRecord,
  listedFiles,
  NoPlaceError,
  observeFile,
  openFound,
  replaceFile,
  resolveAssetPath,
  statFound,
} from "./asset-folder.ts";
import {
  arrivalName,
  arrive,
  digestBytes,
  type FileDigest,
  importableFile,
  isRegularFile,
  type NewFile,
  newFileFromArrived,
  newFileFromBytes,
  newFileFromCopy,
  pathSegments,
  publish,
  removeLeftovers,
  sizeOfFile,
} from "./files.ts";
import { watchFolder } from "./folder-watcher.ts";
import { listAgain } from "./list-again.ts";
import { MANIFEST_DIRECTORY, MANIFEST_RELATIVE_PATH, readProjectManifest } from "./manifest.ts";
import { type Place, type WorkspaceQueues, workspaceQueues } from "./workspace-queues.ts";

const ASSETS_ROOT = "assets";

/**
 * The manifest's folder counts as a place for assets too, so `restore` has to turn down the path
 * of the manifest itself.
 */
export const PROJECT_FILES: FolderRules = {
  folders: [ASSETS_ROOT, MANIFEST_DIRECTORY],
  texts: {
    outside: "项目资产目录之外的相对路径：",
    taken: "目标文件已被其他资产占用，拒绝覆盖：",
    unlisted: "资产不在索引中：",
    otherPath: "资产路径不匹配：",
  },
};

/**
 * Describes the file without its content, which travels apart as a digest and a `create` function,
 * because it comes either from memory or from a file that has already arrived.
 */
export type RestoredAsset = Omit<ProjectAssetRestoreInput, "bytes">;
/** A file on its way into a project, whose folder may move until all of it is there. */
interface Arrival {
  path: string;
  /**
   * Kept as the object, not as a string: a move rewrites its `path`, so the turn taken later runs
   * in the folder where the workspace lies by then.
   */
  place: Place;
}
type Listener = (event: ProjectAssetChange) => void;
/**
 * `workspace` is the real folder the watcher was started on; `watch` compares it to notice that
 * the project now lies elsewhere.
 */
interface Watched {
  workspace: string;
  listeners: Set<Listener>;
  stop: () => void;
}

export const refFromRecord = (record: ProjectAssetRecord): ProjectFileAssetRef => ({
  backend: "project-file",
  assetId: record.assetId,
  projectId: record.projectId,
  relativePath: record.relativePath,
  revision: record.revision,
});
const commit = (record: ProjectAssetRecord): ProjectAssetCommit => ({ record, ref: refFromRecord(record) });

/**
 * Looks the id up in the manifest and, when it isn't there, has the folder listed again before
 * giving up. A file that is still unknown after that is left to `findFile`. The record must also
 * belong to the project that the ref names.
 */
async function findProjectFile(input: ProjectAssetReadInput, queues: WorkspaceQueues) {
  const { workspacePath, ref } = input;
  const workspace = await queues.current(workspacePath);
  let manifest = await readProjectManifest(workspace, ref.projectId);
  if (!findRecord(manifest, ({ assetId }) => assetId === ref.assetId)) {
    await listAgain(input, queues);
    // The manifest read above doesn't change by itself, so what was listed just now shows only in
    // a fresh read.
    manifest = await readProjectManifest(workspace, ref.projectId);
  }
  const found = await findFile(PROJECT_FILES, workspace, manifest, ref);
  if (found.record.projectId !== ref.projectId) throw new Error(`资产项目不匹配：${ref.assetId}`);
  return found;
}

/** Brings the record of a file up to date that was changed while nobody watched. */
const refreshRecord = ({ workspacePath, ref }: ProjectAssetReadInput, queues: WorkspaceQueues) =>
  queues.run(workspacePath, async (workspace) => {
    // Read inside the turn, so that writes ahead in the queue are already in it. The answer is
    // undefined when the observation has nothing to tell; `findRecords` then stays with the record
    // it had.
    const manifest = await readProjectManifest(workspace, ref.projectId);
    return (await observeFile(PROJECT_FILES, workspace, manifest, ref.relativePath, new Set()))?.record;
  });

/** Each file as `findProjectFile` knows it, but a folder's list is read once for all of them. */
function findRecords(files: readonly ProjectAssetReadInput[], queues: WorkspaceQueues) {
  // Holds promises, not results: the lookups all start in the same `map`, before the first list is
  // there. With 50 files of one project, the first starts the reading and the other 49 wait for
  // the same promise.
  const folders = new Map<string, Promise<{ workspace: string; records: Map<string, ProjectAssetRecord> }>>();
  const open = async (workspacePath: string, projectId: string) => {
    const workspace = await queues.current(workspacePath);
    const records = listedFiles(await readProjectManifest(workspace, projectId));
    return { workspace, records: new Map(records.map((record) => [record.assetId, record])) };
  };
  const find = async (file: ProjectAssetReadInput): Promise<ProjectAssetRecord | null> => {
    const { workspacePath, ref } = file;
    const key = `${ref.projectId}\n${workspacePath}`;
    const folder = folders.get(key) ?? open(workspacePath, ref.projectId);
    // Must come before the first `await` of this function, or the next file would find no entry
    // and read the list once more.
    folders.set(key, folder);
    const { workspace, records } = await folder;
    // An id that isn't in the shared list takes the slower way for this one file, which may list
    // the folder again.
    const record = records.get(ref.assetId) ?? (await findProjectFile(file, queues)).record;
    // An asset that is known under another path counts as not found: the ref no longer tells where
    // it lies.
    if (record.relativePath !== ref.relativePath || record.projectId !== ref.projectId) return null;
    const path = await resolveAssetPath(PROJECT_FILES, workspace, record.relativePath);
    const bytes = await sizeOfFile(path);
    if (bytes === undefined) return null;
    // The length alone decides, so no content is read for files that look the same. Recorded with
    // 1200 bytes and found with 1500, the file is observed again and its new record answered; with
    // 1200 on both sides the listed record goes out as it is.
    return bytes === record.bytes ? record : ((await refreshRecord(file, queues)) ?? record);
  };
  // What can't be read isn't here for whoever asks.
  return Promise.all(files.map((file) => find(file).catch(() => null)));
}

/**
 * For callers that hold no store. It asks the shared queues, so it follows the same moves as a
 * store made with the default.
 */
export const readProjectFile = async (input: ProjectAssetReadInput): Promise<Uint8Array> =>
  readFile((await findProjectFile(input, workspaceQueues)).path);

export type ProjectAssetStore = ReturnType<typeof createProjectAssetStore>;

/**
 * Stores that are given the same queues take turns with each other; a store with queues of its own
 * isn't ordered against the rest.
 */
export function createProjectAssetStore(queues: WorkspaceQueues = workspaceQueues) {
  // By project id, with one watcher for all listeners of a project.
  const watched = new Map<string, Watched>();
  /** A project that is left at once is still being looked up: its `unwatch` must come after its `watch`. */
  const turns = new SerialQueues();

  // `place` is the workspace path for content at hand, and a `Place` for a file that arrived
  // earlier, whose workspace may have moved meanwhile. `create` is handed on to `addFile`, which
  // gives it the target path.
  const add = (
    input: Omit<ProjectAssetWriteInput, "bytes">,
    create: (target: string) => NewFile | Promise<NewFile>,
    place: string | Place = input.workspacePath,
  ): Promise<ProjectAssetCommit> =>
    queues.run(place, async (workspace) => {
      const { projectId, name, mimeType, source } = input;
      // A new id for each call: nothing here matches the incoming file with one that is listed
      // already.
      const assetId = randomUUID();
      const kind = classifyProjectAsset(name, mimeType);
      const folder = projectAssetDirectory(source, kind);
      const relativePath = `${folder}/${sanitizeProjectAssetFileName(name, assetId)}`;
      const manifest = await readProjectManifest(workspace, projectId);
      const record = await addFile(
        PROJECT_FILES,
        workspace,
        manifest,
        { assetId, relativePath },
        create,
        (digest, now): ProjectAssetRecord => ({
          backend: "project-file",
          assetId,
          projectId,
          relativePath,
          revision: 1,
          originalName: composed(name),
          kind,
          mimeType: mimeType || "application/octet-stream",
          ...digest,
          createdAt: now,
          updatedAt: now,
          source,
        }),
      );
      return commit(record);
    });

  // An unknown id is added with the identity it brings. A known one must have the same path; then
  // the hash and the file on disk decide. Same hash and file there: nothing is written. Same hash
  // and file gone: it is put back. Other hash: refused, unless the file is gone and `renewsLost`
  // is set.
  async function restoreInto(
    workspace: string,
    input: RestoredAsset,
    digest: FileDigest,
    create: (target: string) => NewFile,
    renewsLost: boolean,
  ): Promise<ProjectAssetCommit> {
    const { projectId, assetId } = input;
    const target = await resolveAssetPath(PROJECT_FILES, workspace, input.relativePath);
    // One form for each file: written otherwise, the path of a listed one would pass for a free one.
    const relativePath = pathSegments(input.relativePath).join("/");
    // Checked before the manifest is read or anything is put in place. Without a declared hash
    // there is nothing to compare, and the computed digest stands.
    if (input.sha256 && input.sha256 !== digest.sha256) {
      throw new Error(`恢复内容与声明哈希冲突，拒绝写入：${relativePath}`);
    }
    const manifest = await readProjectManifest(workspace, projectId);
    const known = findRecord(manifest, (record) => record.assetId === assetId);
    if (known) {
      if (known.relativePath !== relativePath) {
        throw new NoPlaceError(`同一资产 id 已有不同路径，拒绝覆盖：${assetId}`);
      }
      const isHere = await isRegularFile(target);
      if (known.sha256 !== digest.sha256) {
        // Content that still lies there under this id is not replaced by other content, whatever
        // `renewsLost` says.
        if (isHere || !renewsLost) throw new NoPlaceError(`同一资产 id 内容冲突，拒绝覆盖：${assetId}`);
        // The digest is spread after `known`, so its values win, while id, path and creation time
        // stay.
        const renew = (_: FileDigest, now: string) => ({ ...known, ...digest, updatedAt: now });
        return commit(await replaceFile(PROJECT_FILES, workspace, manifest, known, create, renew));
      }
      if (!isHere) {
        // The folder may have gone along with the file. The manifest needs no change here, as its
        // record describes just this content.
        await mkdir(dirname(target), { recursive: true });
        await publish(await create(target).staged);
      }
      return commit(known);
    }
    const place = { assetId, relativePath };
    // Unlike in `add`, the revision comes from the input and the creation time is kept where there
    // is one; only `updatedAt` is new. The digest that the callback gets is ignored, since the
    // caller has worked it out already.
    const record = await addFile(
      PROJECT_FILES,
      workspace,
      manifest,
      place,
      create,
      (_, now): ProjectAssetRecord => ({
        backend: "project-file",
        assetId,
        projectId,
        relativePath,
        revision: input.revision,
        originalName: input.originalName,
        kind: input.kind,
        mimeType: input.mimeType,
        ...digest,
        createdAt: input.createdAt || now,
        updatedAt: now,
        source: input.source,
      }),
    );
    return commit(record);
  }

  async function restore(
    input: RestoredAsset,
    digest: FileDigest,
    create: (target: string) => NewFile,
    arrival?: Arrival,
  ): Promise<ProjectAssetCommit> {
    // On many disks the case of a name makes no difference.
    if (pathSegments(input.relativePath).join("/").toLowerCase() === MANIFEST_RELATIVE_PATH) {
      throw new Error(`目标路径是资产索引，拒绝恢复：${input.relativePath}`);
    }
    // An arrival does two things: its place decides the folder, and its presence allows a lost
    // file to come back with other content. Restoring from bytes allows that not.
    return queues.run(arrival?.place ?? input.workspacePath, (workspace) =>
      restoreInto(workspace, input, digest, create, arrival !== undefined),
    );
  }

  function startWatching(projectId: string, workspace: string): Watched {
    const listeners = new Set<Listener>();
    // Lives as long as the watcher and is handed to each observation, whereas `refreshRecord`
    // starts with an empty set each time.
    const missing = new Set<string>();
    const look = async (relativePath: string) => {
      // A folder that was just thrown away must not stand there again: the user may take it back.
      await queues.current(workspace);
      // Taking a turn lets a write of the store that is ahead in the queue finish first, so its
      // file is compared with the record it got.
      const seen = await queues.run(workspace, async (folder) =>
        observeFile(PROJECT_FILES, folder, await readProjectManifest(folder, projectId), relativePath, missing),
      );
      if (!seen) return;
      const { type, record } = seen;
      // Only a change carries the whole record; other events name the file by its ref.
      const event: ProjectAssetChange = type === "changed" ? { type, record } : { type, ref: refFromRecord(record) };
      // The copy settles who is told: a listener that joins during the round waits for the next
      // event.
      for (const listener of [...listeners]) listener(event);
    };
    // Runs beside the watching, which neither waits for it nor fails with it.
    removeLeftovers(join(workspace, ASSETS_ROOT)).catch(() => undefined);
    const stop = watchFolder(workspace, join(workspace, ASSETS_ROOT), (relativePath) => {
      // Whatever keeps a notice from being told is told by the next request for the file.
      if (relativePath.startsWith(`${ASSETS_ROOT}/`)) void look(relativePath).catch(() => undefined);
    });
    return { workspace, listeners, stop };
  }

  // Does nothing for a project that isn't watched, so callers needn't ask first.
  function stopWatching(projectId: string): void {
    watched.get(projectId)?.stop();
    watched.delete(projectId);
  }

  async function arrivalIn(workspacePath: string): Promise<Arrival> {
    const place = await queues.place(workspacePath);
    const path = await resolveAssetPath(PROJECT_FILES, place.path, `${ASSETS_ROOT}/${arrivalName()}`);
    await mkdir(dirname(path), { recursive: true });
    return { path, place };
  }

  return {
    async writeBytes({ bytes, ...input }: ProjectAssetWriteInput): Promise<ProjectAssetCommit> {
      if (!(bytes instanceof Blob)) return add(input, (target) => newFileFromBytes(target, bytes));
      // Others needn't wait until it is here.
      const { path, place } = await arrivalIn(input.workspacePath);
      // Only the callback takes a turn in the queue, once the blob is on disk. It passes `place`
      // on so that the file is recorded where the workspace lies at that time.
      return arrive(path, bytes, (file) => add(input, (target) => newFileFromArrived(target, file), place));
    },

    async importPath(input: ProjectAssetImportPathInput): Promise<ProjectAssetCommit> {
      // Looked at before the queue, so a source that is refused holds up nobody.
      const source = await importableFile(input.sourcePath);
      return add(input, (target) => newFileFromCopy(target, source));
    },

    read: async (input: ProjectAssetReadInput): Promise<AssetReadResult<ProjectAssetRecord>> =>
      openFound(await findProjectFile(input, queues)),

    // Answers in the order of the input, with null for a file that can't be found, where `read`
    // and `stat` reject.
    find: (files: readonly ProjectAssetReadInput[]) => findRecords(files, queues),

    stat: async (input: ProjectAssetReadInput): Promise<AssetStatResult<ProjectAssetRecord>> =>
      statFound(await findProjectFile(input, queues)),

    /** Puts a file back under its old identity. Doing it twice changes nothing the second time. */
    restore: ({ bytes, ...input }: ProjectAssetRestoreInput): Promise<ProjectAssetCommit> =>
      restore(input, digestBytes(bytes), (target) => newFileFromBytes(target, bytes)),

    /**
     * The same for a file that lies in the workspace already, under a name of its own. Where the old one is gone, it
     * may be a newer version.
     */
    restoreArrived: (input: RestoredAsset, arrival: Arrival, digest: FileDigest): Promise<ProjectAssetCommit> =>
      restore(input, digest, (target) => newFileFromArrived(target, { path: arrival.path, digest }), arrival),

    /** Where a file may arrive, piece by piece. What is left there after a crash is cleared away. */
    arrivalIn,

    locate: (input: ProjectAssetReadInput) => findProjectFile(input, queues),

    refresh: (input: ProjectAssetReadInput) => refreshRecord(input, queues),

    /** The watcher stays when its listeners go; only `unwatch` and `close` end it. */
    watch: (projectId: string, workspacePath: string, listener: Listener): Promise<() => void> =>
      turns.run(projectId, async () => {
        const workspace = await queues.current(workspacePath);
        // The folder has to exist before a watcher is set on it.
        await mkdir(join(workspace, ASSETS_ROOT), { recursive: true });
        // A project watched in one folder and now named in another loses its old watcher together
        // with the listeners there; the new entry starts with this listener alone. In the same
        // folder the entry is shared.
        if (watched.get(projectId)?.workspace !== workspace) stopWatching(projectId);
        const entry = watched.get(projectId) ?? startWatching(projectId, workspace);
        watched.set(projectId, entry);
        entry.listeners.add(listener);
        // Bound to this entry's set. The same function added twice is held once, so one call
        // removes it.
        return () => entry.listeners.delete(listener);
      }),

    // The listeners go with the entry, and the next `watch` clears leftovers again.
    unwatch: (projectId: string): Promise<void> => turns.run(projectId, async () => stopWatching(projectId)),

    async close(): Promise<void> {
      for (const projectId of [...watched.keys()]) stopWatching(projectId);
    },
  };
}
