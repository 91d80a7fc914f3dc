import { onProjectFileRead } from "../../project/media/project-files.ts";
import { dismissNotice, notify } from "../../ui/controls/notify.tsx";
import { translate } from "../../ui/i18n/runtime.ts";

/** Why the host can't use the list of a project's files, in its own words. The list's path follows them. */
const REASONS = {
  "资产索引损坏，拒绝覆盖：": "projects.files.damaged",
  "资产索引版本不受支持，拒绝覆盖：": "projects.files.unsupported",
  "资产索引属于其他项目，拒绝覆盖：": "projects.files.ofOtherProject",
} as const;

/** A file that is gone shows that itself. A list that can't be used hides all files of its project, though they are there. */
export function showHiddenFiles(): () => void {
  const hidden = new Set<string>();
  return onProjectFileRead((projectId, error) => {
    const key = `hidden-files:${projectId}`;
    const [words, reason] = Object.entries(REASONS).find(([start]) => error.startsWith(start)) ?? [];
    if (!words || !reason) {
      if (hidden.delete(projectId)) dismissNotice(key);
    } else if (!hidden.has(projectId)) {
      hidden.add(projectId);
      notify("error", translate(reason, { path: error.slice(words.length) }), { key, duration: 0 });
    }
  });
}
