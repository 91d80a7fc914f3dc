/*
 * Shows a blocking dialog while the host demands an update and no snooze is running. The release
 * store holds the host's answer and the end of the snooze. The component adds a clock of its own,
 * because a snooze that runs out changes nothing in the store and would cause no render.
 */
import { useEffect, useState } from "react";
import { Button } from "../../ui/controls/button.tsx";
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogTitle } from "../../ui/controls/dialog.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { APP_VERSION } from "./app-version.ts";
import { releaseBridge, shouldShowForceUpdate, useReleaseStore } from "./release-store.ts";

/**
 * Also the longest time, timers being punctual, by which the dialog comes back late after a
 * snooze.
 */
const RELEASE_RECHECK_MS = 30_000;
const stay = (event: Event) => event.preventDefault();

/** Can't be closed, only put off. */
export function ForceUpdateModal() {
  const { t } = useTranslation();
  const { state, snoozedUntil, snooze } = useReleaseStore();
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), RELEASE_RECHECK_MS);
    return () => clearInterval(timer);
  }, []);
  // Stands below the hooks, which React must meet in the same order on every render.
  if (!shouldShowForceUpdate(state, snoozedUntil, now)) return null;

  const { minVersion = "", latestVersion = "", notes = "" } = state.policy ?? {};
  return (
    <Dialog open>
      <DialogContent
        showCloseButton={false}
        onEscapeKeyDown={stay}
        onInteractOutside={stay}
        className="p-5 sm:max-w-[420px]"
      >
        <DialogTitle>{t("version.forceTitle")}</DialogTitle>
        <DialogDescription>
          {t("version.forceBody", { local: APP_VERSION, min: minVersion, latest: latestVersion })}
        </DialogDescription>
        {notes && <p className="whitespace-pre-wrap rounded-xl border border-border p-3 text-sm">{notes}</p>}
        <DialogFooter>
          <Button variant="outline" onClick={snooze}>
            {t("version.snooze")}
          </Button>
          <Button onClick={() => void releaseBridge()?.openDownload()}>{t("version.goDownload")}</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
