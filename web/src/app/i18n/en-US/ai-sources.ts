/*
 * Holds the en-US wording for the account and AI source settings as one plain object. Its shape
 * comes from the zh-CN table through Texts, and because that table is imported as a type alone, it
 * isn't loaded at run time along with this one. The nested groups keep error codes and sign-in
 * states apart from the labels.
 */
import type { Texts } from "../texts.ts";
import type { aiSources as zh } from "../zh-CN/ai-sources.ts";

/**
 * Keys are looked up by name, so rename one in both languages together. "unavailable" stands at
 * the top level and again under errors, and the two can be worded separately. The hyphenated
 * status keys need their quotes.
 */
export const aiSources: Texts<typeof zh> = {
  account: "Account & subscriptions",
  services: "AI services",
  chatgpt: "ChatGPT subscription",
  platform: "lumavane official",
  platformUnavailable: "Platform unavailable",
  platformDescription: "Platform description",
  chatgptDescription: "Chatgpt description",
  desktopOnly: "Desktop only",
  connect: "Connect",
  disconnect: "Disconnect",
  cancel: "Cancel",
  browserLogin: "Browser login",
  deviceLogin: "Device login",
  authorizationCode: "Authorization code",
  submitCode: "Submit code",
  openVerification: "Open verification",
  actionFailed: "Action failed",
  preferencesFailed:
    "AI source settings are unavailable. Retry, or restore the previous configuration if an import was interrupted.",
  unavailable: "Unavailable",
  useByok: "Use custom API",
  retry: "Retry loading",
  recover: "Restore previous configuration",
  generationUnavailable: "This generation source is unavailable. Select a custom API in settings.",
  sourceNotReady: "AI source is not ready. Check the connection and model in settings.",
  errors: {
    login_failed: "Login failed",
    network_failed: "Network failed",
    protection_unavailable: "Protection unavailable",
    storage_failed: "Storage failed",
    unavailable: "Unavailable",
  },
  status: {
    "signed-out": "Signed out",
    "signing-in": "Signing in",
    "signed-in": "Signed in",
    error: "Error",
  },
};
