import { isProjectFile, projectFileKey } from "../project/media/project-file-references.ts";
import { parseProjectFileUrl } from "../project/model/project-file-url.ts";
import type { ProjectFileAssetRef } from "../types/media.ts";
import { refInText } from "./addresses.ts";

/** Something that has to be there beside the records: under its key, for a project file with its reference. */
export interface Medium {
  key: string;
  ref?: ProjectFileAssetRef;
}

/** The project's file that a value itself stands for. */
export function fileIn(value: unknown): ProjectFileAssetRef | undefined {
  if (typeof value === "object" && value !== null) return isProjectFile(value) ? value : undefined;
  return typeof value === "string" ? parseProjectFileUrl(value) : undefined;
}

/** The media that a value names, each once, in the order in which they stand. */
export function collectMedia(value: unknown): Medium[] {
  const found = new Map<string, Medium>();
  const add = (key: string, ref?: ProjectFileAssetRef) =>
    found.has(key) || found.set(key, { key, ...(ref && { ref }) });
  const walk = (one: unknown): void => {
    if (typeof one === "string") {
      const ref = refInText(one);
      if (ref?.backend === "project-file") add(projectFileKey(ref), ref);
      else if (ref) add(one);
    } else if (typeof one !== "object" || one === null) return;
    else if (isProjectFile(one)) add(projectFileKey(one), one);
    else for (const held of Object.values(one)) walk(held);
  };
  walk(value);
  return [...found.values()];
}
