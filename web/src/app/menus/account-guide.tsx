/*
 * Invites the user to sign in, or says why that is not possible. UserMenu mounts it when there is
 * no snapshot to show and the state is neither signing-in nor loading. In the error state the text
 * for the code takes the place of the button and its hint, so no sign-in is offered there.
 */
import { type PageAccountState, useAccountStore } from "../../generation/sources/account-store.ts";
import { AccountAvatar } from "../../pages/settings/account/account-avatar.tsx";
import { accountErrorText } from "../../pages/settings/account/account-words.ts";
import { Button } from "../../ui/controls/button.tsx";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";

/** Shown while nobody is signed in. */
export function AccountGuide({ account }: { account: PageAccountState }) {
  const { t } = useTranslation();
  // Only the action is selected, so other changes in the store do not rerender this part; the
  // account comes in as a prop.
  const signIn = useAccountStore((state) => state.signIn);
  return (
    <div className="flex flex-col items-center gap-2 px-2 pt-4 pb-2 text-center">
      <AccountAvatar snapshot={null} size={48} />
      <div className="font-semibold">{t("sidebar.user.guideTitle")}</div>
      <p className="text-muted-foreground text-xs leading-relaxed">{t("sidebar.user.guideDescription")}</p>
      {account.state === "error" ? (
        <InlineNotice kind="error" className="mt-1 w-full text-left">
          {accountErrorText(account.code)}
        </InlineNotice>
      ) : (
        <>
          <Button className="mt-1 w-full" onClick={() => void signIn()}>
            {t("config.account.signIn")}
          </Button>
          <p className="text-muted-foreground text-xs leading-relaxed">{t("sidebar.user.signInHint")}</p>
        </>
      )}
    </div>
  );
}
