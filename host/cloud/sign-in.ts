import { createHash, randomBytes, timingSafeEqual } from "node:crypto";
import { hasCredentials } from "../window-rules.ts";

/** The one-time values of a sign-in. They stay in memory. */
export interface SignInSecrets {
  codeVerifier: string;
  codeChallenge: string;
  state: string;
}

const random = () => randomBytes(32).toString("base64url");

export function createSignInSecrets(): SignInSecrets {
  const codeVerifier = random();
  return {
    codeVerifier,
    codeChallenge: createHash("sha256").update(codeVerifier).digest("base64url"),
    state: random(),
  };
}

export function isSameSecret(expected: string, received: string): boolean {
  const [one, other] = [Buffer.from(expected), Buffer.from(received)];
  return one.length === other.length && timingSafeEqual(one, other);
}

/** The page where the user signs in: on our own web site, with this request and nothing else. */
export function isSignInPage(address: string, webOrigin: string, requestId: string, state: string): boolean {
  const url = URL.parse(address);
  if (!url || url.origin !== webOrigin || url.pathname !== "/auth/desktop") return false;
  if (hasCredentials(url) || address.includes("#") || url.searchParams.size !== 2) return false;
  return url.searchParams.get("request_id") === requestId && url.searchParams.get("state") === state;
}
