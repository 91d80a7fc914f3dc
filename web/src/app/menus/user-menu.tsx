/*
 * Draws the account button of the sidebar and its popover: account data or an invitation to sign
 * in, then entries for settings, releases, theme, language and documentation. What appears is
 * decided by the account's state together with the snapshot that can be shown for it. Opening and
 * closing go through change, which keeps the popover and the sidebar in step. The referral dialog
 * stands beside the popover, with a state of its own, so it stays when the popover closes.
 */
import { CircleArrowUp, CircleHelp, ExternalLink, Gift, Settings } from "lucide-react";
import { type ComponentProps, type ReactNode, useState } from "react";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { shownSnapshot, useAccountStore } from "../../generation/sources/account-store.ts";
import { runtimeSetting } from "../../lib/endpoints.ts";
import { AccountAvatar } from "../../pages/settings/account/account-avatar.tsx";
import { AccountSummary } from "../../pages/settings/account/account-summary.tsx";
import { SigningInNotice } from "../../pages/settings/account/signing-in-notice.tsx";
import { useReferralInfo } from "../../pages/settings/account/use-referral-info.ts";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { Popover, PopoverContent, PopoverTrigger } from "../../ui/controls/popover.tsx";
import { SegmentedChoice } from "../../ui/controls/segmented-choice.tsx";
import { setUiLanguage, useTranslation } from "../../ui/i18n/runtime.ts";
import { useThemeStore } from "../../ui/theme/theme-store.ts";
import { SIDEBAR_ROW } from "../layout/sidebar-link.tsx";
import { NewVersionDot } from "../release/new-version-pill.tsx";
import { useReleaseStore } from "../release/release-store.ts";
import { AccountGuide } from "./account-guide.tsx";
import { ReferralModal } from "./referral-modal.tsx";
import type { SidebarMenuProps } from "./settings-menu.tsx";

/**
 * Shared by the buttons and the documentation link, which is an anchor and cannot use Entry.
 */
const ENTRY = cn(
  "flex h-8 w-full items-center gap-2 rounded-xl px-2.5 text-left text-sm hover:bg-accent [&>svg]:size-4 [&>svg]:text-muted-foreground",
  FOCUS_RING,
);
/**
 * The props come last, so a className or type passed in would replace the one set here.
 */
const Entry = (props: ComponentProps<"button">) => <button type="button" className={ENTRY} {...props} />;
const Divider = () => <hr className="mx-2 my-1.5 border-border" />;
const Row = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="flex h-9 items-center justify-between pr-1 pl-2.5">
    {label}
    {children}
  </div>
);

/** The account and the choices that concern the whole page. Needs the host's account service. */
export function UserMenu({ collapsed, onOpenChange }: SidebarMenuProps) {
  const { t, language } = useTranslation();
  // Theme and language are set without run, so the popover stays open and the user can see the
  // effect or choose again.
  const { theme, setTheme } = useThemeStore();
  // The state also colours the avatar's dot: a warning for stale, danger for error, otherwise
  // none.
  const { account, openAccountPage } = useAccountStore();
  const openConfigDialog = useAiConfigStore((state) => state.openConfigDialog);
  // While there is no info, neither the invitation entry nor the dialog is drawn. The entry also
  // needs a snapshot; the dialog does not.
  const { info, reload } = useReferralInfo();
  // Held here because the entries are plain buttons, which do not close a popover by themselves as
  // menu items do.
  const [open, setOpen] = useState(false);
  const [inviting, setInviting] = useState(false);
  const docs = runtimeSetting("DOCS_URL");
  // Account data of an earlier load counts too: loading with a previous snapshot shows the plan
  // and the summary. Loading without one shows neither guide nor summary and no divider, so the
  // popover begins with the settings entry. Signed-out and error lead to the guide, and signing-in
  // has its own notice.
  const snapshot = shownSnapshot(account);

  // Both calls belong together. Closing the popover by setOpen alone would not fire its
  // onOpenChange, and the sidebar would stay wide for a popover that is gone.
  const change = (next: boolean) => {
    setOpen(next);
    onOpenChange(next);
  };
  // Makes a click handler that acts first and then closes, without waiting for a promise the
  // action may return. For the invitation, inviting turns true, open turns false and the sidebar
  // hears false; the dialog then opens and reloads its figures.
  const run = (action: () => unknown) => () => {
    action();
    change(false);
  };

  return (
    <>
      <Popover open={open} onOpenChange={change}>
        <PopoverTrigger
          aria-label={t(snapshot ? "sidebar.user.account" : "sidebar.user.signIn")}
          className={cn(SIDEBAR_ROW, "h-9 gap-2.5 px-1.5 data-[state=open]:bg-item-active", collapsed && "w-9")}
        >
          <AccountAvatar
            snapshot={snapshot}
            size={24}
            dot={account.state === "stale" ? "warning" : account.state === "error" ? "danger" : undefined}
          />
          {!collapsed && (
            <span className="truncate">
              {snapshot ? t(`config.account.plans.${snapshot.subscription.plan}`) : t("sidebar.user.signIn")}
            </span>
          )}
        </PopoverTrigger>
        <PopoverContent side="top" aria-label={t("sidebar.user.account")} className="w-76 p-1.5">
          {account.state === "signing-in" && <SigningInNotice />}
          {!snapshot && account.state !== "signing-in" && account.state !== "loading" && (
            <AccountGuide account={account} />
          )}
          {snapshot && <AccountSummary snapshot={snapshot} stale={account.state === "stale"} />}
          {(snapshot || account.state !== "loading") && <Divider />}
          <Entry onClick={run(() => openConfigDialog(false))}>
            <Settings aria-hidden />
            {t("sidebar.user.settings")}
          </Entry>
          {snapshot && info && (
            <Entry onClick={run(() => setInviting(true))}>
              <Gift aria-hidden />
              {t("config.account.referral.title")}
            </Entry>
          )}
          <Entry onClick={run(() => useReleaseStore.getState().setReleaseModalOpen(true))}>
            <CircleArrowUp aria-hidden />
            {t("sidebar.user.updates")}
            <NewVersionDot />
          </Entry>
          <Row label={t("sidebar.user.theme")}>
            <SegmentedChoice
              label={t("sidebar.user.theme")}
              value={theme}
              onChange={setTheme}
              options={[
                { value: "light", label: t("sidebar.user.themeLight") },
                { value: "dark", label: t("sidebar.user.themeDark") },
              ]}
            />
          </Row>
          <Row label={t("sidebar.user.language")}>
            <SegmentedChoice
              label={t("sidebar.user.language")}
              value={language}
              onChange={setUiLanguage}
              options={[
                { value: "zh-CN", label: t("locale.zhCN") },
                { value: "en-US", label: t("locale.enUS") },
              ]}
            />
          </Row>
          {docs && (
            <a href={docs} target="_blank" rel="noopener noreferrer" className={ENTRY} onClick={() => change(false)}>
              <CircleHelp aria-hidden />
              {t("sidebar.settings.docs")}
            </a>
          )}
          {snapshot && (
            <>
              <Divider />
              <Entry onClick={run(() => void openAccountPage())}>
                <ExternalLink aria-hidden />
                {t("config.account.manage")}
              </Entry>
            </>
          )}
        </PopoverContent>
      </Popover>
      {info && <ReferralModal open={inviting} info={info} reload={reload} onClose={() => setInviting(false)} />}
    </>
  );
}
