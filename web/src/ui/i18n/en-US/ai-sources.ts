/*
 * Holds the English wording for connecting AI sources: the choice of account or service, the
 * sign-in steps, the resulting states and the failures. The Chinese module is imported for its
 * type only, so its keys set the shape of this object and no Chinese text is loaded through it. At
 * run time `translateKey` reads a text by its dotted path and falls back to Chinese where English
 * has none.
 */
import type { Texts } from "../texts.ts";
import type { aiSources as zh } from "../zh-CN/ai-sources.ts";

/**
 * The keys under `errors` and `status` are quoted or underscored codes rather than camel-cased
 * names. Lookup splits a path at dots alone, so "signed-in" works as one step, while a key with a
 * dot in it could never be found. The two `unavailable` texts are separate: the outer one is a
 * short label, the one under `errors` a full sentence with advice.
 */
export const aiSources: Texts<typeof zh> = {
  account: "Account & subscriptions",
  services: "AI services",
  chatgpt: "ChatGPT subscription",
  platform: "lumavane official",
  platformUnavailable: "The official service is not available yet",
  platformDescription: "Use the models and credits of your lumavane plan",
  chatgptDescription: "Power the Agent and image generation with your ChatGPT subscription",
  desktopOnly: "Desktop app only",
  connect: "Connect",
  disconnect: "Disconnect",
  cancel: "Cancel",
  browserLogin: "Sign in with browser",
  deviceLogin: "Sign in with device code",
  authorizationCode: "Authorization code",
  submitCode: "Submit code",
  openVerification: "Open verification page",
  loginMethod: "How would you like to sign in?",
  browserWaiting:
    "Complete the sign-in in your browser. If it can't return here, paste the code or the address it shows.",
  enterDeviceCode: "Enter this code on the verification page:",
  chooseModel: "Choose one of its models for the Agent:",
  actionFailed: "Something went wrong. Try again.",
  preferencesFailed:
    "AI source settings are unavailable. Retry, or restore the previous configuration if an import was interrupted.",
  unavailable: "Unavailable",
  useByok: "Use custom API",
  retry: "Retry loading",
  recover: "Restore previous configuration",
  generationUnavailable: "This generation source is unavailable. Select a custom API in settings.",
  sourceNotReady: "AI source is not ready. Check the connection and model in settings.",
  errors: {
    login_failed: "Sign-in failed. Try again.",
    network_failed: "Network error. Check your connection and try again.",
    protection_unavailable: "This system cannot store sign-in credentials securely.",
    storage_failed: "Failed to save the sign-in.",
    unavailable: "The service is temporarily unavailable. Try again later.",
  },
  status: {
    "signed-out": "Not connected",
    "signing-in": "Signing in",
    "signed-in": "Connected",
    error: "Connection error",
  },
};
