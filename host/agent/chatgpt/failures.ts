import type { ChatGptErrorCode } from "#lib/desktop/chatgpt.ts";

const CODES: Record<string, ChatGptErrorCode> = {
  chatgpt_protection_unavailable: "protection_unavailable",
  chatgpt_storage_failed: "storage_failed",
  invalid_chatgpt_credentials: "storage_failed",
  chatgpt_network_failed: "network_failed",
  "fetch failed": "network_failed",
};

/** What the user is told of a failure: by the first reason that is known. */
export function errorCodeOf(failure: unknown, otherwise: ChatGptErrorCode): ChatGptErrorCode {
  const seen = new Set<unknown>();
  for (let reason = failure; reason instanceof Error && !seen.has(reason); reason = reason.cause) {
    const code = Object.hasOwn(CODES, reason.message) ? CODES[reason.message] : undefined;
    if (code) return code;
    seen.add(reason);
  }
  return otherwise;
}
