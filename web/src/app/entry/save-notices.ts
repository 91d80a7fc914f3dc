/*
 * Turns the state of the project store and two events of the host into notices. Lasting problems
 * share one notice that comes after a delay and goes with its cause; a restored copy is told once
 * and separately.
 */
import { onDatabaseAside, onDatabaseLocked } from "../../project/store/host-copy.ts";
import type { ProjectState } from "../../project/store/project-store.ts";
import { dismissNotice, notify } from "../../ui/controls/notify.tsx";
import { translate } from "../../ui/i18n/runtime.ts";

const NOTICE = "project-saving";
/** What passes by itself within this time needs no words. */
const PATIENCE_MS = 1000;

type Keeping = Pick<ProjectState, "hydrationStatus" | "saveFailed" | "restored">;

/**
 * The order is the rank: unreadable projects hide a failed save, and that hides damage. An empty
 * text means no problem.
 */
function problemOf({ hydrationStatus, saveFailed }: Keeping, lockedFolder: string): string {
  if (hydrationStatus === "error") {
    return lockedFolder
      ? translate("projects.saving.locked", { path: lockedFolder })
      : translate("projects.saving.unreadable");
  }
  if (saveFailed) return translate("projects.saving.failed");
  return hydrationStatus === "degraded" ? translate("projects.saving.damaged") : "";
}

/** Tells the user as long as projects can't be read or kept, and once when they had to be restored. */
export function showSaveNotices(projects: {
  getState(): Keeping;
  subscribe(listener: () => void): () => void;
}): () => void {
  let told = "";
  let lockedFolder = "";
  let timer: ReturnType<typeof setTimeout> | undefined;
  // Shared by the store's flag and the host's event, so whichever comes first is the only one
  // told.
  let toldOfCopy = false;
  const tellOfCopy = (text: string) => {
    if (!toldOfCopy) notify("warning", text, { key: `${NOTICE}-restored`, duration: 0 });
    toldOfCopy = true;
  };
  const tell = () => {
    if (projects.getState().restored) tellOfCopy(translate("projects.saving.restored"));
    const problem = problemOf(projects.getState(), lockedFolder);
    // The same problem must not restart the timer, or frequent changes in the store would put the
    // notice off again and again.
    if (problem === told) return;
    told = problem;
    // A failure that is gone after 400 ms has its timer cleared here and is never shown.
    clearTimeout(timer);
    if (problem) timer = setTimeout(() => notify("error", problem, { key: NOTICE, duration: 0 }), PATIENCE_MS);
    else dismissNotice(NOTICE);
  };
  // Subscribing reports only later changes, so the present state is told first.
  tell();
  const stops = [
    projects.subscribe(tell),
    onDatabaseAside((path) => tellOfCopy(translate("projects.saving.aside", { path }))),
    onDatabaseLocked((path) => {
      // Set before telling, because the text is made from it.
      lockedFolder = path;
      tell();
    }),
  ];
  return () => {
    clearTimeout(timer);
    for (const stop of stops) stop();
  };
}
