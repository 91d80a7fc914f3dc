import { type PageAccountState, useAccountStore } from "../../generation/sources/account-store.ts";
import { AccountAvatar } from "../../pages/settings/account/account-avatar.tsx";
import { Button } from "../../ui/controls/button.tsx";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { hasTranslation, translateKey, useTranslation } from "../../ui/i18n/runtime.ts";

const errorText = (code: string) => {
  const key = `config.account.errors.${code}`;
  return translateKey(hasTranslation(key) ? key : "config.account.errors.unknown");
};

/** Shown while nobody is signed in. */
export function AccountGuide({ account }: { account: PageAccountState }) {
  const { t } = useTranslation();
  const signIn = useAccountStore((state) => state.signIn);
  return (
    <div className="flex flex-col items-center gap-2 px-2 pt-4 pb-2 text-center">
      <AccountAvatar snapshot={null} size={48} />
      <div className="font-semibold">{t("sidebar.user.guideTitle")}</div>
      <p className="text-muted-foreground text-xs leading-relaxed">{t("sidebar.user.guideDescription")}</p>
      {account.state === "error" ? (
        <InlineNotice kind="error" className="mt-1 w-full text-left">
          {errorText(account.code)}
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

/** Shown while the system's browser asks the user to sign in. */
export function SigningInNotice() {
  const { t } = useTranslation();
  const { cancelSignIn, retrySignIn } = useAccountStore.getState();
  return (
    <InlineNotice
      action={
        <>
          <Button size="sm" variant="outline" onClick={() => void cancelSignIn()}>
            {t("config.account.cancelSignIn")}
          </Button>
          <Button size="sm" onClick={() => void retrySignIn()}>
            {t("config.account.retrySignIn")}
          </Button>
        </>
      }
    >
      {t("config.account.browserOpened")}
    </InlineNotice>
  );
}
