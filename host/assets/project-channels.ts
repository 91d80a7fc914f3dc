/*
 * Answers a page's requests about project files. Each request passes two steps: its raw arguments
 * are read field by field into a typed input, which throws on the first wrong one, and only then
 * does the store get it. Watching is the one part with state: a map holds, by project id, the
 * function that ends the forwarding of changes to the windows. Registering returns a function that
 * undoes the forwards and the handlers together.
 */
import {
  PROJECT_ASSET_KINDS,
  PROJECT_ASSET_SOURCE_TYPES,
  type ProjectAssetImportPathInput,
  type ProjectAssetReadInput,
  type ProjectAssetRestoreInput,
  type ProjectAssetSource,
  type ProjectAssetWriteInput,
} from "#lib/assets/records.ts";
import { PROJECT_ASSETS } from "#lib/desktop/assets.ts";
import { SCRIPT_SOURCE_ROLES } from "../../web/src/types/remote-task.ts";
import { pushTo } from "../channels.ts";
import { type AssetChannelOptions, assetDoor, reply } from "./asset-door.ts";
import { payloadReader } from "./payload.ts";
import type { ProjectAssetStore } from "./project-store.ts";

const read = payloadReader("无效的项目资产参数");

/** Keys that nobody here knows are kept in the record. */
function sourceOf(value: unknown): ProjectAssetSource {
  const source = read.fields(value);
  // An array is an object as well, so read.fields has let it pass.
  if (Array.isArray(value)) read.refuse();
  read.oneOf(PROJECT_ASSET_SOURCE_TYPES, source.type);
  // These reads only check, and their results are dropped. An id may be left out, but null or a
  // number refuses the whole source.
  for (const id of [source.canvasId, source.nodeId, source.scriptNodeId, source.shotId]) {
    read.optional(read.looseText)(id);
  }
  read.optional((role) => read.oneOf(SCRIPT_SOURCE_ROLES, role))(source.role);
  read.optional(read.wholeNumber)(source.version);
  // The object that came in is returned, not a copy of the checked fields. That is how further
  // keys reach the record.
  return source as ProjectAssetSource;
}

/**
 * The part that writing and importing share. The type may be an empty string, while project,
 * folder and name may not.
 */
function placeOf(value: unknown): Omit<ProjectAssetWriteInput, "bytes"> {
  const input = read.fields(value);
  return {
    projectId: read.text(input.projectId),
    workspacePath: read.text(input.workspacePath),
    name: read.text(input.name),
    mimeType: read.looseText(input.mimeType),
    source: sourceOf(input.source),
  };
}
/**
 * Bytes may come as a Blob here, so a large film needn't lie in memory as one array.
 */
const writeInput = (value: unknown): ProjectAssetWriteInput => ({
  ...placeOf(value),
  bytes: read.content(read.fields(value).bytes),
});
const importPathInput = (value: unknown): ProjectAssetImportPathInput => ({
  ...placeOf(value),
  sourcePath: read.text(read.fields(value).sourcePath),
});

/**
 * The reference is built anew from five fields, so further keys in it are dropped, unlike those of
 * a source.
 */
export function readInput(value: unknown): ProjectAssetReadInput {
  const input = read.fields(value);
  const ref = read.fields(input.ref);
  return {
    workspacePath: read.text(input.workspacePath),
    ref: {
      backend: read.oneOf(["project-file"], ref.backend),
      assetId: read.text(ref.assetId),
      projectId: read.text(ref.projectId),
      relativePath: read.text(ref.relativePath),
      revision: read.wholeNumber(ref.revision),
    },
  };
}

/**
 * Everything about a restored file but its content. Hash and creation time may be left out and are
 * then undefined.
 */
export function restoredAs(value: unknown): Omit<ProjectAssetRestoreInput, "bytes"> {
  const input = read.fields(value);
  return {
    kind: read.oneOf(PROJECT_ASSET_KINDS, input.kind),
    projectId: read.text(input.projectId),
    workspacePath: read.text(input.workspacePath),
    assetId: read.text(input.assetId),
    relativePath: read.text(input.relativePath),
    originalName: read.text(input.originalName),
    revision: read.wholeNumber(input.revision),
    mimeType: read.looseText(input.mimeType),
    sha256: read.optional(read.looseText)(input.sha256),
    createdAt: read.optional(read.looseText)(input.createdAt),
    source: sourceOf(input.source),
  };
}
/**
 * Unlike a write, this takes only a Uint8Array: a Blob is refused.
 */
const restoreInput = (value: unknown): ProjectAssetRestoreInput => ({
  ...restoredAs(value),
  bytes: read.bytes(read.fields(value).bytes),
});

/** Serves the files of projects, and tells every window of changes. */
export function registerProjectAssetIpc(options: AssetChannelOptions<ProjectAssetStore>): () => void {
  const { store, recipients } = options;
  const door = assetDoor(options.door);
  // One for each project, however often the page is loaded again: two would tell every change twice.
  const forwards = new Map<string, () => void>();
  const removers = [
    door.handle(
      PROJECT_ASSETS.write,
      ([input]) => [writeInput(input)],
      ([input]) => reply(store.writeBytes(input)),
    ),
    door.handle(
      PROJECT_ASSETS.importPath,
      ([input]) => [importPathInput(input)],
      ([input]) => reply(store.importPath(input)),
    ),
    door.handle(
      PROJECT_ASSETS.read,
      ([input]) => [readInput(input)],
      ([input]) => reply(store.read(input)),
    ),
    door.handle(
      PROJECT_ASSETS.stat,
      ([input]) => [readInput(input)],
      ([input]) => reply(store.stat(input)),
    ),
    door.handle(
      PROJECT_ASSETS.restore,
      ([input]) => [restoreInput(input)],
      ([input]) => reply(store.restore(input)),
    ),
    door.handle(
      PROJECT_ASSETS.watch,
      ([projectId, workspacePath]) => [read.text(projectId), read.text(workspacePath)],
      async ([projectId, workspacePath]) => {
        // The new watch is awaited before the earlier forward ends. When it fails, the error
        // leaves here first and the earlier one stays in place.
        const off = await store.watch(projectId, workspacePath, pushTo(recipients, PROJECT_ASSETS.onChanged));
        forwards.get(projectId)?.();
        forwards.set(projectId, off);
        return { ok: true, value: true };
      },
    ),
    door.handle(
      PROJECT_ASSETS.unwatch,
      ([projectId]) => [read.text(projectId)],
      async ([projectId]) => {
        // Taken out of the map first, so that the cleanup below doesn't call it once more.
        forwards.delete(projectId);
        await store.unwatch(projectId);
        return { ok: true, value: true };
      },
    ),
  ];
  return () => {
    for (const undo of [...forwards.values(), ...removers]) undo();
    // A second call then finds no forwards left to end.
    forwards.clear();
  };
}
