/*
 * Shows the referral offer, the link to share and the user's results so far in a dialog. The owner
 * holds the open state and the data: the dialog asks for fresh figures through reload when it
 * opens and reports closing through onClose. Until new data arrives as info, the former figures
 * stay on view.
 */
import { Gift } from "lucide-react";
import { useEffect } from "react";
import type { ReferralInfo } from "../../lib/desktop/account.ts";
import { Figure } from "../../pages/settings/account/account-summary.tsx";
import { Button } from "../../ui/controls/button.tsx";
import { Dialog, DialogContent, DialogDescription, DialogTitle } from "../../ui/controls/dialog.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { copyText } from "../../ui/shared/copy-text.ts";

export function ReferralModal({
  open,
  info,
  reload,
  onClose,
}: {
  open: boolean;
  /**
   * Has to be there already, even while the dialog is closed; UserMenu mounts the dialog once it
   * has the info.
   */
  info: ReferralInfo;
  /**
   * Should keep its identity between renders. It is a dependency of the effect, so a new function
   * at each render would load again each time while the dialog is open.
   */
  reload: () => void;
  onClose: () => void;
}) {
  const { t, language } = useTranslation();
  // Runs when open turns true; mounting closed or closing loads nothing.
  useEffect(() => {
    if (open) reload();
  }, [open, reload]);
  // Groups digits by the language chosen in the page, not the browser's: 12345 becomes "12,345" in
  // en-US.
  const number = (value: number) => value.toLocaleString(language);
  // Adds the translated unit for the two rewards; the total earned is shown as a bare number.
  const credits = (value: number) => `${number(value)} ${t("config.account.referral.creditUnit")}`;

  return (
    <Dialog open={open} onOpenChange={(next) => !next && onClose()}>
      <DialogContent className="p-5 sm:max-w-[420px]">
        <DialogTitle className="flex items-center gap-2">
          <Gift className="size-4" aria-hidden />
          {t("config.account.referral.title")}
        </DialogTitle>
        <DialogDescription>{t("config.account.referral.description")}</DialogDescription>
        <section className="rounded-xl border border-border p-3">
          <div className="mb-2 text-muted-foreground text-xs">{t("config.account.referral.bannerCap")}</div>
          <div className="grid grid-cols-2 gap-2">
            <Figure label={t("config.account.referral.rewardYou")} value={credits(info.referrerRewardCredits)} />
            <Figure label={t("config.account.referral.rewardFriend")} value={credits(info.refereeBonusCredits)} />
          </div>
        </section>
        <section>
          <div className="mb-1.5 text-muted-foreground text-xs">{t("config.account.referral.shareLabel")}</div>
          <div className="flex items-center gap-2">
            <code className="min-w-0 flex-1 truncate rounded-lg bg-item-hover px-3 py-1.5 text-xs">
              {info.shareUrl}
            </code>
            <Button onClick={() => void copyText(info.shareUrl)}>{t("config.account.referral.copyLink")}</Button>
          </div>
        </section>
        <div className="grid grid-cols-2 gap-2">
          <Figure
            label={t("config.account.referral.statInvited")}
            value={t("config.account.referral.statInvitedValue", { count: number(info.invitedCount) })}
          />
          <Figure label={t("config.account.referral.statEarned")} value={number(info.earnedCreditsTotal)} />
        </div>
        <p className="text-muted-foreground text-xs leading-relaxed">{t("config.account.referral.footnote")}</p>
      </DialogContent>
    </Dialog>
  );
}
