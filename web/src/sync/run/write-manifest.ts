import type { WebdavDomain } from "../../ui/shared/settings-tables.ts";
import { type WebdavFileEntry, writeManifestText } from "../webdav/manifest.ts";

export async function writeManifest(
  domain: WebdavDomain,
  data: Record<string, unknown>,
  files: WebdavFileEntry[],
): Promise<Blob> {
  return new Blob([writeManifestText(domain, data, files)], { type: "application/json" });
}
