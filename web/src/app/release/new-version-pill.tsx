/*
 * Points to a new version with a button that opens the release dialog and a dot for a menu entry.
 * Both render nothing unless the store's status is a soft or forced update. The button only sets a
 * flag in that store, from which the dialog takes its open state.
 */
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { useHasNewVersion, useReleaseStore } from "./release-store.ts";

export function NewVersionPill() {
  const { t } = useTranslation();
  const setOpen = useReleaseStore((state) => state.setReleaseModalOpen);
  if (!useHasNewVersion()) return null;
  return (
    <button
      type="button"
      onClick={() => setOpen(true)}
      className={cn(
        "h-5 whitespace-nowrap rounded-full bg-success/12 px-2 font-medium text-[11px] text-success hover:bg-success/20",
        FOCUS_RING,
      )}
    >
      {t("version.newVersionPill")}
    </button>
  );
}

/** Marks the menu entry that leads to a new version. */
export const NewVersionDot = () =>
  useHasNewVersion() ? <span data-slot="new-version-dot" className="size-1.5 rounded-full bg-success" /> : null;
