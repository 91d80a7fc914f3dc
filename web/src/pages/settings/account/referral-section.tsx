/*
 * Shows the user's invitation link with a button to copy it, the reward for an invitation, and
 * what the link has brought so far. The data come from `useReferralInfo`, and without them the
 * whole section stays away.
 */
import { Button } from "../../../ui/controls/button.tsx";
import { SettingsSection } from "../../../ui/controls/settings-section.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { copyText } from "../../../ui/shared/copy-text.ts";
import { useReferralInfo } from "./use-referral-info.ts";

/** The link with which the user invites others, and what it has earned him. */
export function ReferralSection() {
  const { t, language } = useTranslation();
  const { info } = useReferralInfo();
  // Null stands alike for an answer still awaited, a programme that isn't enabled and a failed
  // request, so neither a spinner nor an error takes the section's place.
  if (!info) return null;
  const { shareUrl, referrerRewardCredits, invitedCount, earnedCreditsTotal } = info;
  // Groups digits by the language of the interface, not that of the browser: 12500 becomes
  // "12,500" in "en-US".
  const number = (value: number) => value.toLocaleString(language);
  return (
    <SettingsSection title={t("config.account.referral.title")} description={t("config.account.referral.description")}>
      <div className="flex flex-col gap-3 rounded-xl border border-border p-4">
        <p className="text-sm">{t("config.account.referral.rewardLine", { credits: number(referrerRewardCredits) })}</p>
        <div className="flex items-center gap-2">
          <code className="min-w-0 flex-1 truncate rounded-lg bg-item-hover px-3 py-1.5 text-xs">{shareUrl}</code>
          <Button onClick={() => void copyText(shareUrl)}>{t("config.account.referral.copyLink")}</Button>
        </div>
        <p className="text-muted-foreground text-xs">
          {t("config.account.referral.invitedCount", { count: number(invitedCount) })}
          {" · "}
          {t("config.account.referral.earnedCredits", { credits: number(earnedCreditsTotal) })}
        </p>
      </div>
    </SettingsSection>
  );
}
