/*
 * Turns a manifest's text into what a domain can merge, for the page and the worker alike, so the
 * result must survive being posted.
 */
import type { WebdavDomain } from "../../ui/shared/settings-tables.ts";
import type { Arrival } from "../contract.ts";
import { readFileEntries } from "../media/file-entries.ts";
import { arrivingProjects } from "../travel.ts";
import { readManifestText } from "../webdav/manifest.ts";

export type ReadManifest = Arrival | "none" | "foreign";
export interface ManifestRequest {
  content: Blob;
  domain: WebdavDomain;
}

/** Projects are read as well: there may be thousands of nodes. */
export function readArrival(text: string, domain: WebdavDomain): ReadManifest {
  const manifest = readManifestText(text, domain);
  // The words "none" and "foreign" go through unchanged; the caller decides what they mean.
  if (typeof manifest === "string") return manifest;
  const { data } = manifest;
  // Anything but a list counts as no projects.
  const projects = Array.isArray(data.projects) ? data.projects : [];
  return {
    data: domain === "canvas" ? { ...arrivingProjects(projects) } : data,
    files: readFileEntries(manifest.files, domain),
  };
}
