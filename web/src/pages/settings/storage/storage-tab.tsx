/*
 * Shows how much the page keeps in the browser. StorageTab obtains a report from readStorageUsage
 * and holds it in state; Totals shows its sums and DatabaseSection the stores of each database.
 * Reading starts when the tab becomes active without a report, and again on request. A report is
 * replaced only by a newer one, so the old figures stay visible while a refresh runs and after it
 * fails.
 */
import { Database, HardDrive, type LucideIcon, PieChart, RefreshCw } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { Button } from "../../../ui/controls/button.tsx";
import { InlineNotice } from "../../../ui/controls/inline-notice.tsx";
import { LoadingSpinner } from "../../../ui/controls/loading-spinner.tsx";
import { Progress } from "../../../ui/controls/progress.tsx";
import { SettingsSection } from "../../../ui/controls/settings-section.tsx";
import { type MessageKey, useTranslation } from "../../../ui/i18n/runtime.ts";
import {
  type DatabaseUsage,
  formatStorageBytes,
  quotaShare,
  readStorageUsage,
  type StorageUsageReport,
} from "./storage-usage.ts";

/**
 * Keys are the names of the object stores in the database. A store missing here is still listed,
 * under its raw name, so a new store works without an entry but has no translated label.
 */
const STORE_LABELS: Readonly<Record<string, MessageKey>> = {
  app_state: "config.localStorage.stores.appState",
  image_files: "config.localStorage.stores.images",
  media_files: "config.localStorage.stores.media",
  image_generation_logs: "config.localStorage.stores.imageLogs",
  video_generation_logs: "config.localStorage.stores.videoLogs",
  agent_chat_messages: "config.localStorage.stores.agentMessages",
  ai_preferences: "config.localStorage.stores.aiPreferences",
  managed_catalog: "config.localStorage.stores.managedCatalog",
  model_catalog: "config.localStorage.stores.modelCatalog",
  prompt_cache: "config.localStorage.stores.promptCache",
};

/** What the page keeps in the browser's database, store by store. It is counted once, or when the user wants it. */
export function StorageTab({ active }: { active: boolean }) {
  const { t } = useTranslation();
  const [report, setReport] = useState<StorageUsageReport | null>(null);
  const [isLoading, setLoading] = useState(false);
  // Null means no failure, while an empty string means a failure without a text. The notice
  // therefore tests against null, and the detail below it tests for a non-empty text.
  const [error, setError] = useState<string | null>(null);
  // Failures end up in state and do not reject, so callers can start it without waiting. The
  // earlier error is cleared first, but the report is left alone.
  const load = async () => {
    setLoading(true);
    setError(null);
    try {
      setReport(await readStorageUsage());
    } catch (failure) {
      setError(failure instanceof Error ? failure.message : "");
    }
    // Reached after success and failure alike, since the catch above does not rethrow.
    setLoading(false);
  };
  // As an effect event it sees the latest report and isLoading without making them dependencies of
  // the effect. If they were, a failed first read, which ends with no report and isLoading false,
  // would start the next one at once, over and over.
  const loadFirst = useEffectEvent(() => {
    // After a failed first read there is still no report, so the next time the tab becomes active
    // it tries again.
    if (!report && !isLoading) void load();
  });
  useEffect(() => {
    if (active) loadFirst();
  }, [active]);
  // The first read shows a spinner in the body. Later ones show it in the button, in place of the
  // refresh icon, because there are figures to keep on screen.
  return (
    <div className="flex flex-col gap-6">
      <SettingsSection
        title={t("config.localStorage.title")}
        description={t("config.localStorage.description")}
        action={
          <Button variant="outline" size="sm" loading={isLoading && report !== null} onClick={() => void load()}>
            {!(isLoading && report) && <RefreshCw aria-hidden />}
            {t("config.localStorage.refresh")}
          </Button>
        }
      >
        {error !== null && (
          <InlineNotice kind="error">
            <strong className="font-medium">{t("config.localStorage.readFailed")}</strong>
            {error && <p>{error}</p>}
          </InlineNotice>
        )}
        {!report && isLoading && (
          <div className="flex h-40 items-center justify-center">
            <LoadingSpinner />
          </div>
        )}
        {report && <Totals {...report} />}
      </SettingsSection>
      {report?.databases.map((database) => (
        <DatabaseSection key={database.name} {...database} />
      ))}
    </div>
  );
}

/**
 * The figures have two sources: contentBytes is the page's own count of its records, while usage
 * and quota are the browser's estimates for the whole site. They need not agree.
 */
function Totals({ contentBytes, usage, quota }: StorageUsageReport) {
  const { t } = useTranslation();
  // Already limited to 100, and 0 when there is no quota. For example, a usage of 50 with a quota
  // of 200 gives 25, shown as 25.00%.
  const share = quotaShare({ usage, quota });
  // Pages without HTTPS know only what they keep themselves.
  const isTold = quota > 0;
  // Without a quota only the page's own count remains; both site tiles and the bar are left out,
  // so no meaningless 0% appears.
  return (
    <>
      <dl className="grid grid-cols-3 gap-3 max-sm:grid-cols-1">
        <Tile
          icon={Database}
          label={t("config.localStorage.indexedDbUsage")}
          bytes={contentBytes}
          hint={t("config.localStorage.contentEstimate")}
        />
        {isTold && (
          <>
            <Tile
              icon={HardDrive}
              label={t("config.localStorage.siteUsage")}
              bytes={usage}
              hint={t("config.localStorage.siteUsageHint")}
            />
            <Tile
              icon={PieChart}
              label={t("config.localStorage.quota")}
              bytes={quota}
              hint={t("config.localStorage.quotaHint")}
            />
          </>
        )}
      </dl>
      {isTold && (
        <div className="flex flex-col gap-1.5 text-xs">
          <div className="flex justify-between">
            <span className="text-muted-foreground">{t("config.localStorage.quotaProgress")}</span>
            <span className="tabular-nums">{share.toFixed(2)}%</span>
          </div>
          <Progress value={share} label={t("config.localStorage.quotaProgress")} />
        </div>
      )}
    </>
  );
}

/**
 * Takes raw bytes and formats them itself, so 1536 is shown as 1.5 KB.
 */
const Tile = ({ icon: Icon, label, bytes, hint }: { icon: LucideIcon; label: string; bytes: number; hint: string }) => (
  <div className="rounded-xl border border-border p-3">
    <dt className="flex items-center gap-1.5 text-muted-foreground text-xs">
      <Icon className="size-3.5 shrink-0" aria-hidden />
      {label}
    </dt>
    <dd>
      <div className="mt-1.5 font-semibold text-lg tabular-nums leading-6">{formatStorageBytes(bytes)}</div>
      <div className="mt-0.5 text-muted-foreground text-xs leading-4">{hint}</div>
    </dd>
  </div>
);

/**
 * The stores arrive sorted by size, largest first, and are shown in that order.
 */
function DatabaseSection({ name, version, bytes, stores }: DatabaseUsage) {
  const { t } = useTranslation();
  return (
    <SettingsSection
      title={t("config.localStorage.mainDatabase")}
      description={`${name} · v${version}`}
      action={<span className="font-medium text-sm tabular-nums">{formatStorageBytes(bytes)}</span>}
    >
      <ul className="divide-y divide-border rounded-xl border border-border">
        {stores.map((store) => {
          // A known store shows its translated label with the raw name beneath; an unknown one
          // shows the raw name alone, once.
          const label = STORE_LABELS[store.name];
          return (
            <li key={store.name} className="flex items-center gap-4 px-3 py-2 text-sm">
              <span className="min-w-0 flex-1">
                <span className="block truncate">{label ? t(label) : store.name}</span>
                {label && <span className="block truncate text-muted-foreground text-xs">{store.name}</span>}
              </span>
              <span className="text-muted-foreground text-xs tabular-nums">
                {t("config.localStorage.records", { count: store.records })}
              </span>
              <span className="w-20 text-right tabular-nums">{formatStorageBytes(store.bytes)}</span>
            </li>
          );
        })}
      </ul>
    </SettingsSection>
  );
}
