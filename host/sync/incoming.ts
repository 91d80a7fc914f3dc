/*
 * Takes a download piece by piece, counts and hashes it, and brings it to the page's memory, a
 * project or the library. For the two stores the pieces first go to an arrival path, where they
 * are flushed and closed before the store commits them. A download that differs from what was
 * expected gives undefined, while a failed write is thrown as `FileTrouble`.
 */
import { createHash } from "node:crypto";
import { open } from "node:fs/promises";
import { type ExpectedFile, type FileTarget, LONGEST_LIST, type TransferReply } from "#lib/desktop/sync.ts";
import type { FileDigest } from "../assets/files.ts";
import { rm } from "../busy-files.ts";
import { type FileRooms, fileTrouble } from "./outgoing.ts";

type Pieces = AsyncIterable<Uint8Array>;
type Received = Pick<Extract<TransferReply, { state: "done" }>, "file" | "content" | "commit">;

export class EndlessListError extends Error {
  override name = "EndlessListError";
}

/** Hands on each piece; undefined when it isn't the expected file. */
async function receive(
  pieces: Pieces,
  expected: ExpectedFile | undefined,
  keep: (piece: Uint8Array) => unknown,
): Promise<FileDigest | undefined> {
  const hash = createHash("sha256");
  let bytes = 0;
  for await (const piece of pieces) {
    bytes += piece.length;
    // Checked before the piece is kept. With 10 bytes expected, pieces of 6 and 6 end it at 12,
    // and the second is never written.
    if (expected && bytes > expected.bytes) return undefined;
    hash.update(piece);
    await keep(piece);
  }
  const digest = { bytes, sha256: hash.digest("hex") };
  if (!expected) return digest;
  // Without an expected hash, the length alone decides.
  const isRight = bytes === expected.bytes && (!expected.sha256 || expected.sha256 === digest.sha256);
  return isRight ? digest : undefined;
}

/** Brings a file to its place, where it appears whole or not at all. */
export async function receiveInto(
  target: FileTarget,
  pieces: Pieces,
  expected: ExpectedFile | undefined,
  { projectFiles, library }: FileRooms,
): Promise<Received | undefined> {
  if (target.kind === "page") {
    const parts: Uint8Array[] = [];
    let bytes = 0;
    const file = await receive(pieces, expected, (piece) => {
      bytes += piece.length;
      // With no expected size, nothing else bounds what is held in memory. Exactly `LONGEST_LIST`
      // bytes still pass.
      if (!expected && bytes > LONGEST_LIST) throw new EndlessListError();
      parts.push(piece);
    });
    return file && { file, content: Buffer.concat(parts) };
  }
  if (target.kind === "project") {
    const arrival = await projectFiles.arrivalIn(target.asset.workspacePath).catch(fileTrouble);
    const restore = (digest: FileDigest) => projectFiles.restoreArrived(target.asset, arrival, digest);
    return receiveAt(arrival.path, pieces, expected, restore);
  }
  const path = await library.arrivalPath().catch(fileTrouble);
  return receiveAt(path, pieces, expected, (digest) => library.writeArrived(target.asset, { path, digest }));
}

/** Nothing stays at the path: what has come whole is taken to its place. */
async function receiveAt(
  path: string,
  pieces: Pieces,
  expected: ExpectedFile | undefined,
  take: (digest: FileDigest) => Promise<Received["commit"]>,
): Promise<Received | undefined> {
  try {
    const handle = await open(path, "wx").catch(fileTrouble);
    let digest: FileDigest | undefined;
    try {
      // On an open handle `writeFile` goes on from the current position, so the pieces follow one
      // another.
      digest = await receive(pieces, expected, (piece) => handle.writeFile(piece).catch(fileTrouble));
      // Flushed before the commit, so that the store doesn't take a file whose bytes haven't
      // reached the disk.
      if (digest) await handle.sync().catch(fileTrouble);
    } finally {
      await handle.close();
    }
    if (!digest) return undefined;
    return { file: digest, commit: await take(digest).catch(fileTrouble) };
  } finally {
    // The catch keeps a failed removal from replacing the result or the first error.
    await rm(path, { force: true }).catch(() => undefined);
  }
}
