import { isTurned } from "./declared-turn.ts";

/** How files of the formats begin that every model with eyes can read. Gemini refuses a GIF, others one that moves. */
const BEGINNINGS: Record<string, RegExp> = {
  "image/png": /^\x89PNG/,
  "image/jpeg": /^\xff\xd8\xff/,
  "image/webp": /^RIFF.{4}WEBP/s,
};
export const SEEN_BY_MODELS = Object.keys(BEGINNINGS);

/**
 * Whether a model sees in a file what the user sees. A type is told by a file's name, and services refuse a picture of
 * which the wrong one is told; a photo that asks to be turned is seen as its pixels lie in the file.
 */
export async function isSeenByModels(picture: Blob): Promise<boolean> {
  const head = new Uint8Array(await picture.slice(0, 16).arrayBuffer());
  const isOfItsType = BEGINNINGS[picture.type]?.test(String.fromCharCode(...head)) ?? false;
  return isOfItsType && !(await isTurned(picture));
}
