/*
 * Connects requests for the shared library to a `LibraryAssetStore`. Each channel pairs a reader,
 * which turns unchecked arguments into typed input, with a handler that passes the input to the
 * store and its promise to `reply`. Watching begins with registration, and the function returned
 * ends both the notices and the handlers.
 */
import type { LibraryAssetImportInput, LibraryAssetWriteInput } from "#lib/assets/records.ts";
import { LIBRARY_ASSETS } from "#lib/desktop/assets.ts";
import type { LibraryFileAssetRef } from "../../web/src/types/media.ts";
import { noArguments, pushTo } from "../channels.ts";
import { type AssetChannelOptions, assetDoor, reply } from "./asset-door.ts";
import type { LibraryAssetStore } from "./library-store.ts";
import { payloadReader } from "./payload.ts";

const read = payloadReader("无效的素材库参数");
const optionalText = read.optional(read.looseText);

function describedBy(input: Record<string, unknown>): Omit<LibraryAssetImportInput, "sourcePath"> {
  return {
    title: read.looseText(input.title),
    tags: read.optional(read.texts)(input.tags),
    source: optionalText(input.source),
    note: optionalText(input.note),
  };
}

/**
 * Fields are picked by name, so whatever else a sender adds doesn't reach the store. The bytes are
 * left out for content that comes apart from its description.
 */
export function writtenAs(value: unknown): Omit<LibraryAssetWriteInput, "bytes"> {
  const input = read.fields(value);
  return {
    name: read.text(input.name),
    mimeType: read.looseText(input.mimeType),
    ...describedBy(input),
    assetId: optionalText(input.assetId),
    createdAt: optionalText(input.createdAt),
    updatedAt: optionalText(input.updatedAt),
  };
}
const writeInput = (value: unknown): LibraryAssetWriteInput => ({
  ...writtenAs(value),
  bytes: read.content(read.fields(value).bytes),
});

/**
 * No type is taken from the sender here: the store then finds it by the name of the file.
 */
function importInput(value: unknown): LibraryAssetImportInput {
  const input = read.fields(value);
  return { sourcePath: read.text(input.sourcePath), ...describedBy(input) };
}

/** Takes { ref } or the reference itself. */
export function refInput(value: unknown): { ref: LibraryFileAssetRef } {
  // `{ ref: { assetId: "a", … } }` and `{ assetId: "a", … }` give the same result; a `ref` of null
  // falls back to the outer value too.
  const ref = read.fields(read.fields(value).ref ?? value);
  return {
    ref: {
      backend: read.oneOf(["library-file"], ref.backend),
      assetId: read.text(ref.assetId),
      relativePath: read.text(ref.relativePath),
      revision: read.wholeNumber(ref.revision),
    },
  };
}

/**
 * Gives a task without a result the answer `true`; a failure passes through unchanged.
 */
const done = async (task: Promise<void>): Promise<true> => {
  await task;
  return true;
};

/** Serves the shared library, and tells every window of changes from now on. */
export function registerLibraryAssetIpc(options: AssetChannelOptions<LibraryAssetStore>): () => void {
  const { store, recipients } = options;
  const door = assetDoor(options.door);
  // A library that can't be watched still answers requests.
  const watching = store.watch(pushTo(recipients, LIBRARY_ASSETS.onChanged)).catch(() => undefined);
  const removers = [
    door.handle(LIBRARY_ASSETS.list, noArguments, () => reply(store.list())),
    door.handle(
      LIBRARY_ASSETS.write,
      ([input]) => [writeInput(input)],
      ([input]) => reply(store.write(input)),
    ),
    door.handle(
      LIBRARY_ASSETS.importPath,
      ([input]) => [importInput(input)],
      ([input]) => reply(store.importPath(input)),
    ),
    door.handle(
      LIBRARY_ASSETS.read,
      ([input]) => [refInput(input)],
      ([input]) => reply(store.read(input)),
    ),
    door.handle(
      LIBRARY_ASSETS.stat,
      ([input]) => [refInput(input)],
      ([input]) => reply(store.stat(input)),
    ),
    door.handle(
      LIBRARY_ASSETS.remove,
      ([assetId]) => [read.text(assetId)],
      ([id]) => reply(done(store.remove(id))),
    ),
    door.handle(LIBRARY_ASSETS.markLegacyMigrated, noArguments, () => reply(done(store.markLegacyMigrated()))),
  ];
  return () => {
    // Watching may still be starting at this point, so its end is tied to the promise. `off` is
    // undefined when the start failed. This takes away one listener only; the store's own watcher
    // runs until `close`.
    void watching.then((off) => off?.());
    for (const remove of removers) remove();
  };
}
