/*
 * Decides from environment settings whether the account and the managed service can be used, and
 * passes on only addresses that are bare origins. The cloud is checked first, then the web
 * address, then the gateway; a failure in the first two turns both features off, while a bad
 * gateway costs only the managed one.
 */
import type { RuntimeConfig } from "#lib/endpoints.ts";
import { hasCredentials, isLoopback } from "./window-rules.ts";

export type CloudDiagnostic = "invalid_cloud_origin" | "invalid_web_origin" | "invalid_gateway_origin";

export interface CloudConfig {
  /**
   * Managed use implies an account, and it is on exactly when there is a gateway origin.
   */
  accountEnabled: boolean;
  managedEnabled: boolean;
  /** Empty without a cloud. */
  cloudOrigin: string;
  webOrigin: string;
  gatewayOrigin: string | null;
  diagnostic: CloudDiagnostic | null;
}

/** The origin of an address that is nothing but an origin; plain http only for a cloud on this machine. */
export function exactOrigin(value: string): string | null {
  const url = URL.parse(value);
  // The raw text is searched because a lone "?" or "#" at the end leaves the parsed query and
  // fragment empty.
  if (!url || hasCredentials(url) || url.pathname !== "/" || /[?#]/.test(value)) return null;
  if (url.protocol !== "https:" && !(url.protocol === "http:" && isLoopback(url))) return null;
  return url.origin;
}

type Environment = Record<string, string | undefined>;

export function loadLumavaneCloudConfig(environment: Environment): CloudConfig {
  const cloud = environment.LUMAVANE_CLOUD_URL;
  const cloudOrigin = exactOrigin(cloud ?? "");
  const webOrigin = exactOrigin(environment.LUMAVANE_WEB_URL ?? "");
  const disabled = { accountEnabled: false, managedEnabled: false, gatewayOrigin: null };
  if (!cloudOrigin) {
    // An unset or empty address means no cloud is wanted, so only a malformed one is reported.
    const diagnostic = cloud ? "invalid_cloud_origin" : null;
    return { ...disabled, cloudOrigin: "", webOrigin: webOrigin ?? "", diagnostic };
  }
  if (!webOrigin) return { ...disabled, cloudOrigin, webOrigin: "", diagnostic: "invalid_web_origin" };
  // After trimming, a gateway of mere spaces counts as unset and gives no diagnostic.
  const gateway = environment.LUMAVANE_GATEWAY_URL?.trim();
  const gatewayOrigin = exactOrigin(gateway ?? "");
  return {
    accountEnabled: true,
    managedEnabled: gatewayOrigin !== null,
    cloudOrigin,
    webOrigin,
    gatewayOrigin,
    diagnostic: gateway && !gatewayOrigin ? "invalid_gateway_origin" : null,
  };
}

/** The settings for the page: without a cloud that works, it has none. */
export function withCheckedCloud(settings: RuntimeConfig): RuntimeConfig {
  const { accountEnabled, managedEnabled } = loadLumavaneCloudConfig(settings);
  // Both addresses are taken out first, so a rejected one can't reach the page among the other
  // settings.
  const { LUMAVANE_CLOUD_URL, LUMAVANE_GATEWAY_URL, ...others } = settings;
  return {
    ...others,
    ...(accountEnabled && LUMAVANE_CLOUD_URL ? { LUMAVANE_CLOUD_URL } : {}),
    ...(managedEnabled && LUMAVANE_GATEWAY_URL ? { LUMAVANE_GATEWAY_URL } : {}),
  };
}
