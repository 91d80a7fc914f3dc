/*
 * Renders the settings sidebar: one button for each section passed in, and below them the import
 * and export of settings as a file. The parent owns the selection, so a click only reports a key
 * through onChange, and the highlight moves once current comes back changed. SettingsFile needs
 * nothing from the parent: it hands the work to the settings-file functions and tells the user the
 * outcome through notices.
 */
import { Download, type LucideIcon, Upload } from "lucide-react";
import { type ChangeEvent, useRef } from "react";
import { Button } from "../../ui/controls/button.tsx";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { notify } from "../../ui/controls/notify.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { exportSettingsFile, importSettingsFile } from "./settings-file.ts";

/**
 * K ties current and onChange to the keys of items, so a caller with a union of section names gets
 * that union back instead of a plain string.
 */
export function SettingsNavigation<K extends string>({
  items,
  current,
  onChange,
}: {
  items: readonly { key: K; icon: LucideIcon; label: string }[];
  current: K;
  onChange: (key: K) => void;
}) {
  const { t } = useTranslation();
  return (
    <nav
      aria-label={t("config.title")}
      className="flex w-[210px] shrink-0 flex-col gap-1 border-border border-r bg-sidebar p-2 max-sm:w-full max-sm:border-r-0 max-sm:border-b"
    >
      <div className="px-2 pt-2 pb-3 font-semibold text-[15px]">{t("config.title")}</div>
      {items.map(({ key, icon: Icon, label }) => (
        <button
          key={key}
          type="button"
          aria-current={key === current ? "page" : undefined}
          onClick={() => onChange(key)}
          className={cn(
            "flex min-h-8 items-center gap-2 rounded-lg px-2 py-1 text-left text-[13px] leading-tight transition-colors hover:bg-item-hover aria-[current=page]:bg-item-active aria-[current=page]:font-medium",
            FOCUS_RING,
          )}
        >
          <Icon className="size-4 shrink-0 text-muted-foreground" aria-hidden />
          {label}
        </button>
      ))}
      <SettingsFile />
    </nav>
  );
}

function SettingsFile() {
  const { t } = useTranslation();
  // The file input is hidden, so the import button reaches it through this ref and clicks it to
  // open the browser's file chooser.
  const chooser = useRef<HTMLInputElement>(null);

  const importFile = async ({ target }: ChangeEvent<HTMLInputElement>) => {
    const file = target.files?.[0];
    if (!file) return;
    try {
      // The success notice depends on a truthy result. An import that resolves to a falsy value
      // ends without a notice.
      if (await importSettingsFile(file)) notify("success", t("config.imported"));
    } catch (error) {
      // An Error with an empty message falls through to the translated text, as does a thrown
      // value that is no Error.
      notify("error", (error instanceof Error && error.message) || t("config.importFailed"));
    } finally {
      // Else the same file could not be chosen again.
      target.value = "";
    }
  };
  const exportFile = () => {
    // The click handler does not wait for the export, so a rejection has to be caught here or it
    // would go unhandled.
    exportSettingsFile().catch(() => notify("error", t("aiSources.preferencesFailed")));
  };

  return (
    <div className="mt-auto flex flex-col gap-1 border-border border-t pt-3">
      <p className="px-2 pb-1 text-muted-foreground text-xs leading-relaxed">{t("config.fileSecurity")}</p>
      <input
        ref={chooser}
        type="file"
        accept="application/json,.json"
        hidden
        onChange={(event) => void importFile(event)}
      />
      <Button variant="ghost" className="justify-start px-2 text-[13px]" onClick={() => chooser.current?.click()}>
        <Upload aria-hidden />
        {t("config.import")}
      </Button>
      <Button variant="ghost" className="justify-start px-2 text-[13px]" onClick={exportFile}>
        <Download aria-hidden />
        {t("config.export")}
      </Button>
    </div>
  );
}
