/*
 * Turns reference media into asset ids that the plan's models can be given. Every reference is
 * first downloaded to a blob, then goes through three calls in a fixed order: announce the file
 * and get an id, send the bytes, declare it complete. Image data URLs are shared through the
 * upload map of the current reference session, so a second request for the same picture waits for
 * the running or finished upload instead of starting its own.
 */
import { raceAbort } from "../../lib/race-abort.ts";
import { DownloadStatusError, downloadRemoteMedia } from "../../project/media/remote-download.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { sha256Hex } from "../references/compress-references.ts";
import { getReferenceImageSession } from "../references/session.ts";
import { RequestError } from "../shared/errors.ts";
import { record, textOf } from "../shared/json.ts";
import { currentAccountId } from "../sources/account-store.ts";
import { askManaged, sendManaged } from "./client.ts";
import { managedError } from "./errors.ts";

export type ReferenceKind = "image" | "audio" | "video";

export interface Reference {
  kind: ReferenceKind;
  /** A data URL or an address. */
  url: string;
  /** Its place among those of its kind. */
  index: number;
}

const UNREADABLE = {
  image: "apiErrors.referenceImageReadFailed",
  audio: "apiErrors.invalidReferenceAudio",
  video: "apiErrors.invalidReferenceVideo",
} as const;

async function read({ kind, url }: Reference, signal?: AbortSignal): Promise<Blob> {
  try {
    return await downloadRemoteMedia(url, signal);
  } catch (error) {
    // Its link has run out. Anything else, like a lost connection, says so itself.
    throw error instanceof DownloadStatusError ? new RequestError(translate(UNREADABLE[kind])) : error;
  }
}

/**
 * The id is handed out after the last of the three calls has succeeded, so a caller doesn't hold
 * one whose content is still on its way.
 */
async function upload(reference: Reference, signal?: AbortSignal): Promise<string> {
  const { kind: timeoutClass, index } = reference;
  const file = await read(reference, signal);
  const type = file.type || "image/png";
  // Names count from one: the first picture becomes reference-1.png whatever its type, while a
  // second sound of type audio/mpeg becomes reference-2.mpeg.
  const filename = `reference-${index + 1}.${timeoutClass === "image" ? "png" : type.replace(/^.*\//, "")}`;
  const path = "/v1/assets/upload";
  const body = { mime_type: type, byte_size: file.size, filename };
  const id = textOf(record(await askManaged({ path, body, timeoutClass, signal })).asset_id);
  if (!id) throw managedError("managed_invalid_response");
  const asset = `/v1/assets/${encodeURIComponent(id)}`;
  await sendManaged({ path: `${asset}/content`, body: new Blob([file], { type }), timeoutClass, signal });
  await sendManaged({ path: `${asset}/complete`, body: { byte_size: file.size }, timeoutClass, signal });
  return id;
}

/** Pictures of one batch are the same ones mostly: each goes out once, and whoever stops waiting stops no other. */
async function uploadShared(config: AiConfig, reference: Reference, signal?: AbortSignal): Promise<string> {
  const uploads = getReferenceImageSession(config)?.uploads;
  const owner = currentAccountId();
  // Without a session, an account or an image data URL there is nothing to share under, so the
  // caller's own signal goes straight into the upload.
  if (!uploads || !owner || !reference.url.startsWith("data:image/")) return upload(reference, signal);
  // The account is part of the key, so the same picture is uploaded anew after a change of
  // account.
  const key = `${owner}:${await sha256Hex(reference.url)}`;
  // No await may come between this lookup and the set below, or two callers could both find
  // nothing and upload twice.
  const started = (uploads.get(key) as Promise<string> | undefined) ?? upload(reference);
  uploads.set(key, started);
  // A failed upload leaves the map so that a later call can try again. The comparison spares a
  // newer upload stored under the same key.
  started.catch(() => uploads.get(key) === started && uploads.delete(key));
  return raceAbort(started, signal);
}

/** Brings references to the plan's models, one after another. */
export async function uploadReferences(
  config: AiConfig,
  references: readonly Reference[],
  signal?: AbortSignal,
): Promise<string[]> {
  // The ids keep the order of the references, and the first failure ends the loop.
  const ids: string[] = [];
  for (const reference of references) ids.push(await uploadShared(config, reference, signal));
  return ids;
}
