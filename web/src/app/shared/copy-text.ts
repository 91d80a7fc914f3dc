/*
 * Writes text to the clipboard and reports success only once that has worked; a refusal by the
 * browser reaches the caller as a rejection.
 */
import { translate } from "../i18n/runtime.ts";
import { notify } from "../ui/notify.tsx";

export async function copyText(text: string, message = translate("common.copied")): Promise<void> {
  await navigator.clipboard.writeText(text);
  notify("success", message);
}
