import { managedFailureText } from "../../generation/managed/errors.ts";
import { translate } from "../../ui/i18n/runtime.ts";

/** What ended the agent's work, in words where the host tells a code. The runtime may put before it what it was doing. */
export function failureText(text: string): string {
  const code = /(?:^|: )([a-z_]+)$/.exec(text)?.[1] ?? "";
  if (code === "chatgpt_auth_required") return translate("aiSources.sourceNotReady");
  if (code === "chatgpt_network_failed") return translate("aiSources.errors.network_failed");
  if (text.includes("ENOSPC: ")) return translate("canvas.projectPage.noRoom");
  return managedFailureText(code) ?? text;
}
