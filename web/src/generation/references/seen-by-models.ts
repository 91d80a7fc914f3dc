import { HEAD_BYTES, orientationOf, typeSeenByModels } from "../../lib/pictures.ts";

/**
 * The file itself, under its real type, when a model sees in it what the user sees. Nothing for formats that some can't
 * read, and for photos that ask to be turned: models see the pixels as they lie in the file.
 */
export async function seenByModels(picture: Blob): Promise<Blob | undefined> {
  const head = new Uint8Array(await picture.slice(0, HEAD_BYTES).arrayBuffer());
  const type = typeSeenByModels(head);
  if (!type || orientationOf(head) > 1) return undefined;
  return type === picture.type ? picture : new Blob([picture], { type });
}
