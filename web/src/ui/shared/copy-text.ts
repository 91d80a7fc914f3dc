import { notify } from "../controls/notify.tsx";
import { translate } from "../i18n/runtime.ts";

/** Pages without HTTPS have no clipboard to write to, but may say what a copying user gets. */
function copyAsUser(text: string): void {
  const give = (event: ClipboardEvent) => {
    event.clipboardData?.setData("text/plain", text);
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  window.addEventListener("copy", give, true);
  const isCopied = document.execCommand("copy");
  window.removeEventListener("copy", give, true);
  if (!isCopied) throw new Error("copy_refused");
}

export async function copyText(text: string, message = translate("common.copied")): Promise<void> {
  if (navigator.clipboard) await navigator.clipboard.writeText(text);
  else copyAsUser(text);
  notify("success", message);
}
