/*
 * Tells the user that the browser has been opened for the sign-in, and lets him cancel or try
 * again. It keeps no state and doesn't check whether a sign-in is running: that is up to whoever
 * renders it.
 */
import { useAccountStore } from "../../../generation/sources/account-store.ts";
import { Button } from "../../../ui/controls/button.tsx";
import { InlineNotice } from "../../../ui/controls/inline-notice.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";

/** Shown while the system's browser asks the user to sign in. */
export function SigningInNotice() {
  const { t } = useTranslation();
  // Taken without subscribing, which is enough for actions: nothing drawn here depends on the
  // store's changing values.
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
