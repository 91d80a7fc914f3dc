/*
 * Draws one entry of the plug-in manager's list, with the actions that fit its state. PluginRow
 * joins the installed record with the registry's offer, decides whether the offer is newer, and
 * shows either the actions for an installed plug-in or an install button. Installing, updating and
 * switching go through useAction, which holds the busy flag and turns the outcome into a notice.
 * The changes themselves are made by functions from installed-plugins.ts, so the row shows a new
 * state once its parent passes new props.
 */
import { ArrowUpCircle, Puzzle, RefreshCw, Trash2 } from "lucide-react";
import { type ReactNode, useState } from "react";
import { messageOf } from "../../lib/message-of.ts";
import { Button } from "../../ui/controls/button.tsx";
import { confirm } from "../../ui/controls/confirm.tsx";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { notify } from "../../ui/controls/notify.tsx";
import { Switch } from "../../ui/controls/switch.tsx";
import { Tag } from "../../ui/controls/tag.tsx";
import { Tooltip } from "../../ui/controls/tooltip.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { installPluginFromUrl, setPluginEnabled, uninstallPlugin, updatePlugin } from "../installed-plugins.ts";
import type { InstalledPlugin } from "../plugin-store.ts";
import { isNewerVersion, type RegistryPlugin } from "./registry.ts";

/** Marks a row as busy while something is done with its plug-in; a failure is told. */
function useAction() {
  const [isBusy, setBusy] = useState(false);
  // What the action throws ends here as an error notice, so callers can drop the promise with
  // void. The text for success is fixed before the action starts, while the one for failure is
  // made from the error.
  const run = async (action: () => Promise<unknown>, done: string, failed = messageOf) => {
    setBusy(true);
    try {
      await action();
      notify("success", done);
    } catch (error) {
      notify("error", failed(error));
    } finally {
      // Also reached after a failure, or the controls would stay blocked.
      setBusy(false);
    }
  };
  return { isBusy, run };
}

function InstalledActions({ plugin, isOutdated }: { plugin: InstalledPlugin; isOutdated: boolean }) {
  const { t } = useTranslation();
  const { isBusy, run } = useAction();
  // Doesn't go through run: the busy flag stays as it is, and declining the dialog changes
  // nothing.
  const uninstall = async () => {
    const isSure = await confirm({
      title: t("canvas.plugins.uninstallTitle"),
      confirmText: t("canvas.plugins.uninstall"),
      danger: true,
    });
    if (isSure) uninstallPlugin(plugin.id);
  };
  // Local plug-ins get the switch alone, with neither update nor uninstall. Update and switch
  // share one busy flag, so the switch is disabled while an update runs, and the update button
  // shows as loading while the plug-in is being switched.
  return (
    <>
      {!plugin.local && (
        <>
          <IconButton
            icon={isOutdated ? ArrowUpCircle : RefreshCw}
            label={t(isOutdated ? "canvas.plugins.upgradeAvailable" : "canvas.plugins.updateFromSource")}
            variant={isOutdated ? "solid" : "ghost"}
            loading={isBusy}
            onClick={() => void run(() => updatePlugin(plugin), t("canvas.plugins.updated"))}
          />
          <IconButton icon={Trash2} label={t("canvas.plugins.uninstall")} onClick={() => void uninstall()} />
        </>
      )}
      <Switch
        aria-label={plugin.name}
        checked={plugin.enabled}
        disabled={isBusy}
        onCheckedChange={(enabled) =>
          void run(
            () => setPluginEnabled(plugin, enabled),
            t(enabled ? "canvas.plugins.enabled" : "canvas.plugins.disabled"),
          )
        }
      />
    </>
  );
}

function InstallButton({ plugin: { url, name } }: { plugin: RegistryPlugin }) {
  const { t } = useTranslation();
  const { isBusy, run } = useAction();
  // Puts the error's message into a sentence of its own, where the actions above show the bare
  // message.
  const install = () =>
    run(
      () => installPluginFromUrl(url, { official: true }),
      t("canvas.plugins.installed", { name }),
      (error) => t("canvas.plugins.installFailed", { error: messageOf(error) }),
    );
  return (
    <Button size="sm" loading={isBusy} onClick={() => void install()}>
      {t("canvas.plugins.install")}
    </Button>
  );
}

/**
 * With neither given the row renders nothing. When both are given they must be the same plug-in,
 * as their ids aren't compared.
 */
interface PluginRowProps {
  installed?: InstalledPlugin;
  offered?: RegistryPlugin;
}

/** A plug-in that is installed, offered by the registry, or both. */
export function PluginRow({ installed, offered }: PluginRowProps) {
  const { t } = useTranslation();
  // The registry's name and description win over the installed ones. The version tag starts from
  // the installed one instead: 1.2.0 with a newer offer of 1.3.0 reads "v1.2.0 → 1.3.0".
  const shown = offered ?? installed;
  if (!shown) return null;
  const isOutdated = Boolean(installed && offered && isNewerVersion(installed.version, offered.version));
  // An offer without an icon carries an empty string, which ?? would let through; || falls back to
  // the puzzle piece.
  const icon: ReactNode = offered?.icon || <Puzzle className="size-4 text-muted-foreground" aria-hidden />;
  return (
    <li className="flex items-center gap-3 rounded-xl px-2 py-2.5 hover:bg-item-hover/60">
      <span className="relative flex size-9 shrink-0 items-center justify-center rounded-[10px] bg-item-hover text-lg">
        {icon}
        {isOutdated && (
          <Tooltip text={t("canvas.plugins.newVersion")}>
            <span className="-top-0.5 -right-0.5 absolute size-2.5 rounded-full border-2 border-popover bg-success" />
          </Tooltip>
        )}
      </span>
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-2">
          <span className="truncate font-medium text-sm">{shown.name}</span>
          <Tag tone={isOutdated ? "success" : "neutral"}>
            v{installed?.version ?? shown.version}
            {isOutdated && ` → ${offered?.version}`}
          </Tag>
        </span>
        <span className="block truncate text-muted-foreground text-xs">{shown.description || shown.url}</span>
      </span>
      <span className="flex shrink-0 items-center gap-1.5">
        {installed && <InstalledActions plugin={installed} isOutdated={isOutdated} />}
        {!installed && offered && <InstallButton plugin={offered} />}
      </span>
    </li>
  );
}
