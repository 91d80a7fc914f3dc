/*
 * Turns the state of the account store into the account part of the settings. The state decides on
 * notices, the sign-in card and the placeholder, while the details depend on whether there is a
 * snapshot to show. The two are separate, so known details can stay in view while fresh ones are
 * loading. Buttons call store actions, and the result comes back through the subscription.
 */
import { RefreshCw } from "lucide-react";
import { type PageAccountState, shownSnapshot, useAccountStore } from "../../../generation/sources/account-store.ts";
import { Button } from "../../../ui/controls/button.tsx";
import { InlineNotice } from "../../../ui/controls/inline-notice.tsx";
import { SettingsSection } from "../../../ui/controls/settings-section.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { AccountSummary } from "./account-summary.tsx";
import { accountErrorText } from "./account-words.ts";
import { SigningInNotice } from "./signing-in-notice.tsx";

/** Who is signed in, his plan and what is left of it. */
export function AccountSection() {
  const { t } = useTranslation();
  const account = useAccountStore((state) => state.account);
  // May hold data in other states than "ready", which is why the conditions below ask for it
  // separately.
  const snapshot = shownSnapshot(account);
  // An error shows its text and the sign-in card together, so the user can try again. While
  // loading, the placeholder appears only if there is no snapshot; with one, the details stay and
  // the refresh button shows the progress.
  return (
    <SettingsSection title={t("config.account.title")} description={t("config.account.description")}>
      {account.state === "error" && <InlineNotice kind="error">{accountErrorText(account.code)}</InlineNotice>}
      {account.state === "signing-in" && <SigningInNotice />}
      {(account.state === "signed-out" || account.state === "error") && <SignIn />}
      {account.state === "loading" && !snapshot && <Placeholder />}
      {snapshot && (
        <div className="flex flex-col gap-4 rounded-xl border border-border p-4">
          <AccountSummary snapshot={snapshot} stale={account.state === "stale"} />
          <Actions account={account} />
        </div>
      )}
    </SettingsSection>
  );
}

function SignIn() {
  const { t } = useTranslation();
  // Signing in needs the account part of the desktop bridge. In a plain browser `window.lumavane`
  // is undefined, so the text points to the desktop app and the button is disabled.
  const isHere = window.lumavane?.account !== undefined;
  return (
    <div className="flex flex-wrap items-center justify-between gap-4 rounded-xl border border-border p-4">
      <div className="min-w-0">
        <div className="font-medium text-sm">{t("config.account.signedOut")}</div>
        <p className="mt-1 text-muted-foreground text-xs leading-relaxed">
          {t(isHere ? "config.account.signInDescription" : "config.account.desktopOnly")}
        </p>
      </div>
      <Button disabled={!isHere} onClick={() => void useAccountStore.getState().signIn()}>
        {t("config.account.signIn")}
      </Button>
    </div>
  );
}

/**
 * Hidden from screen readers, as the grey bars carry no information. The widths differ from each
 * other and can therefore serve as keys.
 */
const Placeholder = () => (
  <div aria-hidden className="flex animate-pulse flex-col gap-3 rounded-xl border border-border p-4">
    {["w-1/3", "w-2/3", "w-1/2"].map((width) => (
      <div key={width} className={`h-4 rounded-md bg-item-hover ${width}`} />
    ))}
  </div>
);

function Actions({ account }: { account: PageAccountState }) {
  const { t } = useTranslation();
  // Read without subscribing: the actions are only called, and what is drawn depends on the
  // `account` prop.
  const { refresh, openAccountPage, signOut } = useAccountStore.getState();
  return (
    <div className="flex flex-wrap gap-2 px-1">
      <Button variant="outline" onClick={() => void openAccountPage()}>
        {t("config.account.manage")}
      </Button>
      <Button variant="outline" loading={account.state === "loading"} onClick={() => void refresh()}>
        <RefreshCw aria-hidden />
        {t("config.account.refresh")}
      </Button>
      <Button variant="ghost" className="ml-auto" onClick={() => void signOut()}>
        {t("config.account.signOut")}
      </Button>
    </div>
  );
}
