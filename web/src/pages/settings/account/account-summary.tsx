/*
 * Lays out one account snapshot: picture, name and plan on top, two credit figures below, then
 * warnings if the subscription ends or the data is old. It reads nothing from a store; the caller
 * supplies the snapshot and says whether it is stale. Numbers and dates follow the language of the
 * interface, not that of the browser.
 */
import type { AccountSnapshot } from "../../../lib/desktop/account.ts";
import { InlineNotice } from "../../../ui/controls/inline-notice.tsx";
import { Tag } from "../../../ui/controls/tag.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { AccountAvatar, accountName } from "./account-avatar.tsx";

/**
 * Takes finished text, so formatting stays with the caller. Digits of equal width keep a figure
 * steady when its value changes.
 */
export const Figure = ({ label, value }: { label: string; value: string }) => (
  <div className="min-w-0 rounded-xl bg-item-hover px-3 py-2">
    <div className="truncate text-muted-foreground text-xs">{label}</div>
    <div className="truncate font-semibold text-base tabular-nums">{value}</div>
  </div>
);

export function AccountSummary({ snapshot, stale }: { snapshot: AccountSnapshot; stale: boolean }) {
  const { t, language } = useTranslation();
  const { account, subscription, usage } = snapshot;
  // May already be the email, if there is no display name; the line below the name is then left
  // out so the address doesn't appear twice.
  const name = accountName(snapshot);
  // Without an end date the cancellation notice uses a general phrase for the end of the period.
  const ends = subscription.currentPeriodEndsAt;
  // In American English a balance of 12345 reads "12,345". The plan's tag turns green for the
  // status "active" alone; other statuses stay neutral. The cancellation and stale notices are
  // independent and can appear together.
  return (
    <div className="flex flex-col gap-3 p-1">
      <div className="flex items-center gap-3">
        <AccountAvatar snapshot={snapshot} size={40} />
        <div className="min-w-0 flex-1">
          <div className="truncate font-medium" title={name}>
            {name}
          </div>
          {account.email && account.email !== name && (
            <div className="truncate text-muted-foreground text-xs">{account.email}</div>
          )}
        </div>
        <Tag tone={subscription.status === "active" ? "success" : "neutral"}>
          {t(`config.account.plans.${subscription.plan}`)}
        </Tag>
      </div>
      <div className="grid grid-cols-2 gap-2">
        <Figure label={t("config.account.remainingCredits")} value={usage.balance.toLocaleString(language)} />
        <Figure label={t("config.account.usedCredits")} value={usage.usedUnits.toLocaleString(language)} />
      </div>
      {subscription.cancelAtPeriodEnd && (
        <InlineNotice kind="warning">
          {t("config.account.canceling", {
            date: ends ? new Date(ends).toLocaleDateString(language) : t("config.account.periodEnd"),
          })}
        </InlineNotice>
      )}
      {stale && <InlineNotice kind="warning">{t("config.account.stale")}</InlineNotice>}
    </div>
  );
}
