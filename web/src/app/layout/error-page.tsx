/*
 * Shows the router's error on a message page, with a button to start again.
 */
import { useRouteError } from "react-router";
import { messageOf } from "../../lib/message-of.ts";
import { Button } from "../../ui/controls/button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { MessagePage } from "./message-page.tsx";

/** Takes the place of a page that failed to load or to draw. */
export function ErrorPage() {
  const { t } = useTranslation();
  // Typed as unknown, since anything can be thrown, so messageOf has to turn it into text.
  const error = useRouteError();
  // The button reloads the whole document and doesn't just navigate, so modules are requested
  // again and the stores start afresh.
  return (
    <MessagePage title={t("pageError.title")} description={t("pageError.description")}>
      <Button onClick={() => location.reload()}>{t("pageError.reload")}</Button>
      <code className="mt-4 max-w-120 break-words text-muted-foreground text-xs">{messageOf(error)}</code>
    </MessagePage>
  );
}
