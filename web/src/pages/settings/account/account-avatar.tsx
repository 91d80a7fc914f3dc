/*
 * Draws the round account picture and works out the name that stands for an account. A picture
 * address wins; without one the first character of the name is shown, and without a snapshot a
 * generic icon in a dashed ring.
 */
import { UserRound } from "lucide-react";
import type { AccountSnapshot } from "../../../lib/desktop/account.ts";
import { cn } from "../../../ui/controls/cn.ts";
import { translate } from "../../../ui/i18n/runtime.ts";

/**
 * `||` also skips an empty string, not only null, so a blank display name falls back to the email.
 */
export const accountName = ({ account }: AccountSnapshot) =>
  account.displayName || account.email || translate("config.account.anonymous");

export function AccountAvatar({
  snapshot,
  size,
  dot,
}: {
  snapshot: AccountSnapshot | null;
  size: number;
  dot?: "warning" | "danger";
}) {
  const url = snapshot?.account.avatarUrl;
  // Text and icon scale with `size`: 40 gives 16.8 pixels for the letter and 20 for the icon.
  // Spreading the name splits it by code points, so a character outside the basic range isn't cut
  // in half; "Mia" gives "M".
  return (
    <span
      aria-hidden
      data-slot="account-avatar"
      className={cn(
        "relative inline-flex shrink-0 items-center justify-center rounded-full font-medium",
        snapshot ? "bg-item-active" : "border border-border-strong border-dashed text-muted-foreground",
      )}
      style={{ width: size, height: size, fontSize: size * 0.42 }}
    >
      {!snapshot && <UserRound size={size * 0.5} />}
      {url && <img src={url} alt="" referrerPolicy="no-referrer" className="size-full rounded-full object-cover" />}
      {snapshot && !url && [...accountName(snapshot)][0]?.toUpperCase()}
      {dot && (
        <span
          data-dot={dot}
          className={cn(
            "absolute -top-0.5 -right-0.5 size-2 rounded-full border border-sidebar",
            dot === "warning" ? "bg-warning" : "bg-danger",
          )}
        />
      )}
    </span>
  );
}
