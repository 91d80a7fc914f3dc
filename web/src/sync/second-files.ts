import { projectFileKey } from "../project/media/project-file-references.ts";
import type { CanvasNode } from "../types/canvas.ts";
import type { AssetRef, ProjectFileAssetRef } from "../types/media.ts";
import { withRefs } from "./addresses.ts";
import type { Medium } from "./named-media.ts";
import { idOf, mediaOf, type SideFiles } from "./versions.ts";
import type { WebdavFileEntry } from "./webdav/manifest.ts";

/** The name of a second file in the same folder. One that has such a mark already gets another in its place. */
export function nameBeside(path: string, id: string): string {
  const [, start = "", extension = ""] = /^(.*?[^/])(\.[^./]*)?$/s.exec(path) ?? [];
  return `${start.replace(/--[\w-]{8}$/, "")}--${id.slice(0, 8)}${extension}`;
}

/**
 * Second files that other machines have made of files that lie here as they were: by their ids they are known again.
 * Answers pairs of the file here and the one that is named.
 */
export function* knownSeconds(named: readonly Medium[], all: readonly Medium[], here: SideFiles) {
  const seconds = new Map<string, ProjectFileAssetRef>();
  for (const { ref } of named)
    if (ref?.relativePath.includes(`--${ref.assetId.slice(0, 8)}`)) seconds.set(ref.assetId, ref);
  const pairs: [ProjectFileAssetRef, ProjectFileAssetRef][] = [];
  if (seconds.size === 0) return pairs;
  for (const { ref } of all) {
    const sha256 = ref && here.sha256Of(ref);
    const second = sha256 && seconds.get(idOf(ref.assetId, sha256));
    // It may have been changed since, and then the server has it.
    const isSame = second && (here.sha256Of(second) ?? sha256) === sha256;
    if (isSame && second.projectId === ref.projectId) pairs.push([ref, second]);
    yield;
  }
  return pairs;
}

/**
 * A file of a project that isn't the same on both sides stays as it is here, and the other side's comes as a second
 * file. Every machine gives that one the same name.
 */
export function secondFiles(entries: readonly WebdavFileEntry[], here: SideFiles) {
  const refs = new Map<string, ProjectFileAssetRef>();
  const seconds = entries.flatMap((entry): WebdavFileEntry[] => {
    const { projectId, assetId, relativePath, revision, sha256 } = entry;
    if (!projectId || !assetId || !relativePath || revision === undefined || !sha256) return [];
    const ref: ProjectFileAssetRef = { backend: "project-file", projectId, assetId, relativePath, revision };
    if ((here.sha256Of(ref) ?? sha256) === sha256) return [];
    const id = idOf(assetId, sha256);
    const second = { ...ref, assetId: id, relativePath: nameBeside(relativePath, id) };
    refs.set(projectFileKey(ref), second);
    return [{ ...entry, storageKey: projectFileKey(second), assetId: id, relativePath: second.relativePath }];
  });
  const refHere = (ref: AssetRef): AssetRef => (ref.backend === "project-file" && refs.get(projectFileKey(ref))) || ref;

  const placed = new WeakMap<CanvasNode, CanvasNode>();
  const place = <T extends object>(record: T): T =>
    mediaOf(record).some(({ key }) => refs.has(key)) ? withRefs(record, refHere) : record;
  return {
    entries: seconds,
    /** A record of the other side with the references that hold here. */
    place,
    /** The same node each time, as it is looked at each time. */
    placeNode(node: CanvasNode): CanvasNode {
      if (refs.size === 0) return node;
      const known = placed.get(node) ?? place(node);
      placed.set(node, known);
      return known;
    },
  };
}
