/*
 * Shows the form for the WebDAV server with the buttons to test it and to sync with it. The fields
 * write straight into the config store, and both actions take the address from there, so there is
 * no step of saving. The state of a sync lives in the sync store and outlasts this tab, while that
 * of a connection test is local to SyncControls. The two exclude each other through their buttons,
 * and a successful test also clears the failure that an earlier sync left on show.
 */
import { RefreshCw } from "lucide-react";
import { useEffect, useState } from "react";
import { useAiConfigStore } from "../../../generation/config/ai-config-store.ts";
import { forgetLastSync, syncNow, useSyncStore } from "../../../sync/sync-store.ts";
import { Button } from "../../../ui/controls/button.tsx";
import { cn } from "../../../ui/controls/cn.ts";
import { Field } from "../../../ui/controls/field.tsx";
import { Input } from "../../../ui/controls/input.tsx";
import { notify } from "../../../ui/controls/notify.tsx";
import { SettingsSection } from "../../../ui/controls/settings-section.tsx";
import { translate, useTranslation } from "../../../ui/i18n/runtime.ts";
import { formatSyncTime } from "../../../ui/shared/format.ts";
import { SyncProgress } from "./sync-progress.tsx";
import { stageLabel } from "./sync-stages.ts";

/** The user's own server, by which his machines share their work. */
export function WebdavTab() {
  const { t, language } = useTranslation();
  // Picks this one value, so typing in the fields below does not render the whole tab again.
  const lastSyncedAt = useAiConfigStore((state) => state.webdav.lastSyncedAt);
  // How a sync ended is read once; while it runs, it goes on behind the closed dialog.
  useEffect(() => forgetLastSync, []);
  return (
    <SettingsSection
      title={t("config.webdav.title")}
      description={t("config.webdav.description")}
      action={
        <span className="shrink-0 text-muted-foreground text-xs leading-5 tabular-nums">
          {lastSyncedAt
            ? t("config.webdav.lastSynced", { time: formatSyncTime(lastSyncedAt, language) })
            : t("config.webdav.neverSynced")}
        </span>
      }
    >
      <ServerFields />
      <SyncControls />
    </SettingsSection>
  );
}

/**
 * The inputs are controlled by the store: a key press calls update, and the new record comes back
 * as the value. Nothing is trimmed or checked here, so whoever reads the address has to deal with
 * blanks.
 */
function ServerFields() {
  const { t } = useTranslation();
  const webdav = useAiConfigStore((state) => state.webdav);
  const update = useAiConfigStore((state) => state.updateWebdavConfig);
  // Ties an input to one text field of the record. The listed keys keep out the others, such as
  // lastSyncedAt, which is not for typing.
  const bind = (key: "url" | "directory" | "username" | "password") => ({
    value: webdav[key],
    onChange: (event: { target: { value: string } }) => update(key, event.target.value),
  });
  return (
    <div className="mt-2 grid gap-4 sm:grid-cols-2">
      <Field label={t("config.webdav.url")}>
        <Input {...bind("url")} inputMode="url" spellCheck={false} placeholder="https://dav.example.com/files" />
      </Field>
      <Field
        label={t("config.webdav.directory")}
        hint={
          <span className="block text-balance">
            {t("config.webdav.directoryDescription", { manifest: "manifest.json" })}
          </span>
        }
      >
        <Input {...bind("directory")} spellCheck={false} placeholder="lumavane" />
      </Field>
      <Field label={t("config.webdav.username")}>
        <Input {...bind("username")} spellCheck={false} />
      </Field>
      <Field label={t("config.webdav.password")}>
        {/* The browser shall not offer to keep it a second time. */}
        <Input {...bind("password")} type="password" autoComplete="new-password" />
      </Field>
    </div>
  );
}

/** The last test stands in the place of the one before. */
const OUTCOME = { key: "webdav-test" };

/**
 * Tells the outcome as a notice and handles its own failures, so the caller only has to wait for
 * the end. The record is read from the store at the time of the click.
 */
async function testConnection(): Promise<void> {
  const { webdav } = useAiConfigStore.getState();
  if (!webdav.url.trim()) return notify("error", translate("config.webdav.missingUrl"), OUTCOME);
  try {
    // Loaded on demand, and inside the try, so a module that fails to load is told like a server
    // that fails to answer.
    const { openWebdav } = await import("../../../sync/webdav/open.ts");
    await openWebdav(webdav).test();
    // What it said no longer holds.
    if (useSyncStore.getState().hasFailed) forgetLastSync();
    notify("success", translate("config.webdav.available"), OUTCOME);
  } catch (error) {
    // An error with an empty message, or a thrown value that is no Error, falls back to the
    // general text.
    notify("error", (error instanceof Error && error.message) || translate("config.webdav.testFailed"), OUTCOME);
  }
}

function SyncControls() {
  const { t } = useTranslation();
  // Gives a boolean, so of the typing in the address only the change between blank and filled
  // matters here.
  const hasUrl = useAiConfigStore((state) => state.webdav.url.trim() !== "");
  const { isSyncing, hasFailed, status } = useSyncStore();
  // Kept here and not in the store, so it starts as false whenever the tab is opened.
  const [isTesting, setTesting] = useState(false);
  const test = () => {
    setTesting(true);
    // Runs after success and failure alike. Otherwise the test button would go on loading and the
    // sync button would stay disabled.
    void testConnection().finally(() => setTesting(false));
  };
  return (
    <>
      <div className="mt-2 flex items-center gap-2">
        <Button variant="outline" loading={isTesting} disabled={!hasUrl || isSyncing} onClick={test}>
          {t("config.webdav.test")}
        </Button>
        <Button loading={isSyncing} disabled={!hasUrl || isTesting} onClick={() => void syncNow()}>
          {!isSyncing && <RefreshCw aria-hidden />}
          {t(isSyncing ? "config.webdav.syncing" : "config.webdav.syncNow")}
        </Button>
        <span className={cn("ml-1 min-w-0 text-xs", hasFailed ? "text-danger" : "text-muted-foreground")}>
          {stageLabel(status)}
        </span>
      </div>
      {(isSyncing || status) && <SyncProgress />}
    </>
  );
}
