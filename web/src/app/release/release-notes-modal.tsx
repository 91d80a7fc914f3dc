/*
 * Shows the running version, the latest one, the host's notes and the list of releases in a
 * dialog. The release store says whether it is open, while versions, notes and releases come from
 * useReleaseInfo. Mounting the content starts a quiet check, and the button in the second card
 * starts one that reports its outcome. Downloads are handed to the host's bridge.
 */
import { type ReactNode, useEffect } from "react";
import { Button } from "../../ui/controls/button.tsx";
import { Dialog, DialogContent, DialogTitle } from "../../ui/controls/dialog.tsx";
import { DIALOG_WIDTHS } from "../../ui/controls/layers.ts";
import { Tag } from "../../ui/controls/tag.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { APP_VERSION } from "./app-version.ts";
import { type ChangelogRelease, changelogTypeColor, changelogTypeLabel, isSameRelease } from "./changelog.ts";
import { releaseBridge, useReleaseStore } from "./release-store.ts";
import { useReleaseInfo } from "./use-release-info.ts";

export function ReleaseNotesModal() {
  const { t } = useTranslation();
  const { releaseModalOpen, setReleaseModalOpen } = useReleaseStore();
  return (
    <Dialog open={releaseModalOpen} onOpenChange={setReleaseModalOpen}>
      <DialogContent className="p-5" style={{ maxWidth: DIALOG_WIDTHS.md }} aria-describedby={undefined}>
        <DialogTitle>{t("version.title")}</DialogTitle>
        <ReleaseNotes />
      </DialogContent>
    </Dialog>
  );
}

/**
 * The top row has a fixed height, so that a card with a button and one without keep their versions
 * on the same line.
 */
const VersionCard = ({ label, action, children }: { label: string; action?: ReactNode; children: ReactNode }) => (
  <div className="flex flex-col items-start gap-1 rounded-xl bg-item-hover px-4 py-3">
    <div className="flex h-6 w-full items-center justify-between text-muted-foreground text-xs">
      {label}
      {action}
    </div>
    {children}
  </div>
);
const Version = ({ children }: { children: string }) => (
  <div className="font-semibold text-lg tabular-nums">{children}</div>
);

/**
 * Kept apart from the modal, so that the state of the check belongs to the dialog's content.
 */
function ReleaseNotes() {
  const { t } = useTranslation();
  const info = useReleaseInfo();
  // Taken out of info because that object is new on every render. An effect that depended on it
  // would check again after each change of state that the check itself makes.
  const { checkLatestRelease, checking, latestVersion } = info;
  // Runs on mount, and again only if the callback changes with its bridge or file settings.
  // Without the manual flag a failure brings up no message.
  useEffect(() => {
    void checkLatestRelease();
  }, [checkLatestRelease]);

  // The second card needs a way to learn the latest version. Where there is none, the releases get
  // an empty string for it, so that no named version is tagged as the latest.
  return (
    <>
      <div className="grid grid-cols-2 gap-3">
        <VersionCard label={t("version.currentVersion")}>
          <Version>{APP_VERSION}</Version>
        </VersionCard>
        {info.canCheck && (
          <VersionCard
            label={t("version.latestVersion")}
            action={
              <Button variant="link" size="sm" disabled={checking} onClick={() => void checkLatestRelease(true)}>
                {t(checking ? "version.checking" : "version.checkUpdates")}
              </Button>
            }
          >
            <Version>{latestVersion}</Version>
            {info.hasNewVersion && info.canDownload && (
              <Button size="sm" onClick={() => void releaseBridge()?.openDownload()}>
                {t("version.downloadLatest")}
              </Button>
            )}
          </VersionCard>
        )}
      </div>
      {info.notes && (
        <section className="rounded-xl border border-border p-3">
          <h3 className="mb-1 text-muted-foreground text-xs">{t("version.notesLabel")}</h3>
          <p className="whitespace-pre-wrap text-sm leading-relaxed">{info.notes}</p>
        </section>
      )}
      <ol className="flex max-h-[56vh] flex-col gap-6 overflow-y-auto py-1 pl-1">
        {info.releases.map((release) => (
          <Release key={release.version} release={release} latestVersion={info.canCheck ? latestVersion : ""} />
        ))}
      </ol>
    </>
  );
}

/**
 * The comparisons ignore a leading "v", so an entry "0.1.0" is tagged as current when "v0.1.0" is
 * running. Both tags appear when the running version is also the latest. Only the heading
 * translates "Unreleased"; the comparisons use the raw word.
 */
function Release({ release, latestVersion }: { release: ChangelogRelease; latestVersion: string }) {
  const { t } = useTranslation();
  const { version, date, items } = release;
  return (
    <li className="relative border-border border-l pl-5">
      <span className="absolute top-1.5 -left-1 size-2 rounded-full bg-border-strong" aria-hidden />
      <header className="flex items-center gap-2">
        <h3 className="font-semibold text-sm">{version === "Unreleased" ? t("version.unreleased") : version}</h3>
        <time className="text-muted-foreground text-xs tabular-nums">{date}</time>
        {isSameRelease(version, latestVersion) && <Tag tone="success">{t("version.latest")}</Tag>}
        {isSameRelease(version, APP_VERSION) && <Tag>{t("version.current")}</Tag>}
      </header>
      <ul className="mt-2 flex flex-col gap-2">
        {items.map(({ type, content }) => (
          <li key={`${type}${content}`} className="flex items-start gap-2 text-sm leading-5">
            <Tag tone={changelogTypeColor(type)}>{changelogTypeLabel(type)}</Tag>
            <span className="min-w-0">{content}</span>
          </li>
        ))}
      </ul>
    </li>
  );
}
