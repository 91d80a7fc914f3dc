import { classifyProjectAsset } from "#lib/assets/names.ts";
import { typeSeenByModels } from "#lib/pictures.ts";
import { readBeginning } from "../../assets/files.ts";

const BEGINNING = 1000;
/** How other pictures, films and web pages begin. Sounds in the box of a film can't be told from films here. */
const BEGINNINGS: [type: string, beginning: RegExp][] = [
  ["image/gif", /^GIF8/],
  ["image/avif", /^.{4}ftypavi[fs]/s],
  ["image/svg+xml", /^(\xef\xbb\xbf)?\s*(<[?!][^>]*>\s*)*<svg[\s>]/],
  ["video/quicktime", /^.{4}ftypqt/s],
  ["video/mp4", /^.{4}ftyp(iso|mp4|M4V|avc|dash)/s],
  ["video/webm", /^.E\xdf\xa3/s],
  ["text/html", /^(\xef\xbb\xbf)?\s*<(!doctype html|html|head|body)[\s>]/i],
];

/**
 * What a file is: what was told of it, unless the file itself tells of another kind. Many a server calls everything text,
 * or nothing, and many a page that says why there is no picture comes as a picture.
 */
export function typeOf(bytes: Uint8Array, told: string): string {
  const beginning = Buffer.from(bytes.subarray(0, BEGINNING)).toString("latin1");
  const seen = typeSeenByModels(bytes) ?? BEGINNINGS.find(([, pattern]) => pattern.test(beginning))?.[0];
  const kind = classifyProjectAsset("", told);
  return seen && kind !== "audio" && kind !== classifyProjectAsset("", seen) ? seen : told;
}

export const typeOfFile = async (path: string): Promise<string> => typeOf(await readBeginning(path, BEGINNING), "");
