import { followLibrary } from "../../generation/library/follow-library.ts";
import { onProjectFileRead } from "../../project/media/project-files.ts";
import { dismissNotice, notify } from "../../ui/controls/notify.tsx";
import { type MessageKey, translate } from "../../ui/i18n/runtime.ts";

/** Why the host can't use a list of files, in its own words. The list's path follows them. */
const PROJECT_LIST = {
  "资产索引损坏，拒绝覆盖：": "projects.files.damaged",
  "资产索引版本不受支持，拒绝覆盖：": "projects.files.unsupported",
  "资产索引属于其他项目，拒绝覆盖：": "projects.files.ofOtherProject",
} as const;
const LIBRARY_LIST = {
  "资产索引损坏，拒绝覆盖：": "assets.files.damaged",
  "素材索引版本不受支持，拒绝覆盖：": "assets.files.unsupported",
} as const;

/** A file that is gone shows that itself. A list that can't be used hides all its files, though they are there. */
function tellHidden(reasons: Partial<Record<string, MessageKey>>): (owner: string, error: string) => void {
  const hidden = new Set<string>();
  return (owner, error) => {
    const key = `hidden-files:${owner}`;
    const [words, reason] = Object.entries(reasons).find(([start]) => error.startsWith(start)) ?? [];
    if (!words || !reason) {
      if (hidden.delete(owner)) dismissNotice(key);
    } else if (!hidden.has(owner)) {
      hidden.add(owner);
      notify("error", translate(reason, { path: error.slice(words.length) }), { key, duration: 0 });
    }
  };
}

export function showHiddenFiles(): () => void {
  const tellLibrary = tellHidden(LIBRARY_LIST);
  const stops = [onProjectFileRead(tellHidden(PROJECT_LIST)), followLibrary((error) => tellLibrary("library", error))];
  return () => {
    for (const stop of stops) stop();
  };
}
