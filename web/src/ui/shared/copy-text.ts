import { notify } from "../controls/notify.tsx";
import { translate } from "../i18n/runtime.ts";

export async function copyText(text: string, message = translate("common.copied")): Promise<void> {
  await navigator.clipboard.writeText(text);
  notify("success", message);
}
