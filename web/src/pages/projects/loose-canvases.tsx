/*
 * Lists the given canvases as links, in the order of `compareByUpdatedAt`, each opening under the
 * home project's id because a canvas address needs a project part. Sorting works on a copy, since
 * the array belongs to the caller. `query` is appended to each address as it stands, so it must be
 * empty or bring its own question mark.
 */
import { useId } from "react";
import { Link } from "react-router";
import { compareByUpdatedAt, HOME_PROJECT_ID } from "../../project/store/project-records.ts";
import type { Canvas } from "../../types/canvas.ts";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { formatSyncTime } from "../../ui/shared/format.ts";

/** The canvases that belong to no project. The sidebar has them too, but stays narrow in a small window. */
export function LooseCanvases({ canvases, query }: { canvases: readonly Canvas[]; query: string }) {
  // The language is needed besides `t` because the update time is formatted for it.
  const { t, language } = useTranslation();
  // Links the section to its heading for screen readers, and stays unique if the list is rendered
  // twice.
  const id = useId();
  return (
    <section aria-labelledby={id} className="grid gap-4">
      <h2 id={id} className="font-semibold text-[15px]">
        {t("sidebar.uncategorized")}
      </h2>
      <ul className="grid grid-cols-1 gap-x-5 gap-y-3 sm:grid-cols-2 xl:grid-cols-3">
        {canvases.toSorted(compareByUpdatedAt).map((canvas) => (
          <li key={canvas.id} className="min-w-0">
            <Link
              to={`/canvas/${HOME_PROJECT_ID}/${canvas.id}${query}`}
              className={cn(
                "block rounded-2xl border border-border bg-card px-4 py-3 transition-colors hover:border-border-strong",
                FOCUS_RING,
              )}
            >
              <span className="block truncate font-medium">{canvas.title}</span>
              <span className="mt-0.5 block truncate text-muted-foreground text-xs">
                {t("canvas.project.updated", { date: formatSyncTime(canvas.updatedAt, language) })}
              </span>
            </Link>
          </li>
        ))}
      </ul>
    </section>
  );
}
