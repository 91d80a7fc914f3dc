/*
 * Tells the visitor that the address leads nowhere and offers a way back to the home page.
 */
import { Link } from "react-router";
import { buttonClass } from "../../ui/controls/button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { MessagePage } from "./message-page.tsx";

export function NotFoundPage() {
  const { t } = useTranslation();
  // The Link borrows the button's classes and stays a real anchor, so it goes home without
  // reloading the document.
  return (
    <MessagePage badge="404" title={t("notFound.title")} description={t("notFound.description")}>
      <Link to="/" className={buttonClass()}>
        {t("notFound.home")}
      </Link>
    </MessagePage>
  );
}
