/*
 * Shows the progress of a WebDAV sync, one row for each domain in the order of WEBDAV_DOMAINS.
 * SyncProgress reads the domains from the sync store, and DomainRow leaves the wording to
 * stageLabel and the bar's length to shareDone.
 */
import { type DomainProgress, useSyncStore } from "../../../sync/sync-store.ts";
import { Progress } from "../../../ui/controls/progress.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { WEBDAV_DOMAINS, webdavDomainLabelKey } from "../../../ui/shared/settings-tables.ts";
import { shareDone, stageLabel } from "./sync-stages.ts";

/** How far each kind of data is. */
export function SyncProgress() {
  const { t } = useTranslation();
  const domains = useSyncStore((state) => state.domains);
  return (
    <ul className="divide-y divide-border rounded-xl border border-border">
      {WEBDAV_DOMAINS.map((domain) => (
        <DomainRow
          key={domain}
          name={t(`config.webdav.domains.${webdavDomainLabelKey(domain)}`)}
          progress={domains[domain]}
        />
      ))}
    </ul>
  );
}

/**
 * With current 3 and total 4 the row reads 3/4 and the bar stands at 75. Without a total the count
 * is left out and the bar follows the status and stage; an exception then fills it, in the danger
 * colour.
 */
function DomainRow({ name, progress }: { name: string; progress: DomainProgress }) {
  const { stage, current, total, status } = progress;
  return (
    <li className="flex flex-col gap-2 px-3 py-2.5 text-sm">
      <div className="flex items-baseline justify-between gap-4">
        <span className="shrink-0">{name}</span>
        <span className="min-w-0 text-right text-muted-foreground text-xs tabular-nums">
          {stageLabel(stage)}
          {total !== undefined && ` · ${current}/${total}`}
        </span>
      </div>
      <Progress
        label={name}
        value={shareDone(progress)}
        className={status === "exception" ? "*:data-[slot=progress-indicator]:bg-danger" : undefined}
      />
    </li>
  );
}
