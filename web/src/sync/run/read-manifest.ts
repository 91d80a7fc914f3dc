import type { WebdavDomain } from "../../ui/shared/settings-tables.ts";
import type { Arrival } from "../contract.ts";
import { readManifestText, type WebdavFileEntry } from "../webdav/manifest.ts";

export async function readManifest(content: Blob, domain: WebdavDomain): Promise<Arrival | "none" | "foreign"> {
  const manifest = readManifestText(await content.text(), domain);
  return typeof manifest === "string" ? manifest : { ...manifest, files: manifest.files as WebdavFileEntry[] };
}
