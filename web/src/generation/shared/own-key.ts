import type { AiConfig, CredentialCapability } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { getCredentialMode } from "../config/model-config.ts";
import { RequestError } from "./errors.ts";

/** Stops a request that would spend the user's own key although he chose the product's models for it. */
export function assertOwnKey(config: AiConfig, capability: CredentialCapability): void {
  if (getCredentialMode(config, capability) === "lumavane") {
    throw new RequestError(translate("config.credentialMode.accountRequired"), { code: "managed_account_required" });
  }
}
