import { downloadZip } from "client-zip";
import { responseBlob } from "../../lib/response-blob.ts";
import { saveFile } from "../../ui/shared/save-file.ts";

export interface ZipMember {
  name: string;
  /** Files of the host come as bytes: blobs made of gigabytes would wait for each other's room in the browser. */
  data: Blob | Uint8Array | string;
}

/** Without what some system refuses in a file's name: characters, and the names of Windows's own devices. */
export const sanitizeFileName = (text: string): string =>
  text.replace(/[\\/:*?"<>|\p{Cc}]/gu, "_").replace(/^(?:con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i, "_$&");

const EXTENSIONS = [
  ["png", "png"],
  ["jpeg", "jpg"],
  ["webp", "webp"],
  ["gif", "gif"],
  ["mp4", "mp4"],
  ["webm", "webm"],
  ["mpeg", "mp3"],
  ["mp3", "mp3"],
  ["wav", "wav"],
  ["ogg", "ogg"],
  ["svg", "svg"],
  ["avif", "avif"],
  ["quicktime", "mov"],
  ["aac", "aac"],
  ["flac", "flac"],
  ["gltf-binary", "glb"],
  ["gltf+json", "gltf"],
  ["pdf", "pdf"],
] as const;

export function extensionFromMimeType(mimeType: string, storageKey = ""): string {
  const known = EXTENSIONS.find(([part]) => mimeType.includes(part));
  return known?.[1] ?? (storageKey.startsWith("image:") ? "png" : "bin");
}

/** Each file once: programs that unpack an archive refuse a second one of the same name, or ask. */
async function* packable(members: AsyncIterable<ZipMember>) {
  const names = new Set<string>();
  const lastModified = new Date();
  for await (const { name, data } of members) {
    if (names.has(name)) continue;
    names.add(name);
    yield { name, lastModified, input: data };
  }
}

/**
 * Packs the members and gives the archive to the user's downloads. A member is read when its turn comes: together they
 * may be larger than the memory.
 */
export async function saveZip(members: () => AsyncIterable<ZipMember>, name: string): Promise<void> {
  const archive = await responseBlob(async () => downloadZip(packable(members())));
  saveFile(archive, `${sanitizeFileName(name)}.zip`);
}
