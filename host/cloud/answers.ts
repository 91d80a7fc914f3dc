/*
 * Turns the cloud's untyped JSON answers into the program's own types and gives their snake_case
 * fields new names on the way. Small readers each check one value through need, whose assertion
 * also narrows the type, and the larger readers are built from them. The first bad field throws,
 * so no half-read object gets out. For the sections of the account, the client looks up an entry
 * of ACCOUNT_SECTIONS, asks for its path and hands the answer to the reader beside it.
 */
import type { AccountSnapshot, ReferralInfo } from "#lib/desktop/account.ts";
import { type Fields, isFields } from "#lib/fields.ts";
import { CloudFailure } from "./failure.ts";
import { isDate } from "./session-store.ts";

/** Readers of what the cloud answers: a field that isn't as it must be spoils the whole answer. */
function need(isValid: boolean): asserts isValid {
  if (!isValid) throw new CloudFailure("invalid_cloud_response");
}

export function readObject(value: unknown): Fields {
  need(isFields(value));
  return value;
}
export function readList(value: unknown): unknown[] {
  need(Array.isArray(value));
  return value;
}
/**
 * Empty text is refused just as a missing field is, so an id or a token read here has at least one
 * character.
 */
export function readText(value: unknown): string {
  need(typeof value === "string" && value !== "");
  return value;
}
export function readDate(value: unknown): string {
  need(isDate(value));
  return value;
}
/**
 * Null is a valid answer, but a missing field is undefined and goes on to readText, which refuses
 * it.
 */
const readTextOrNull = (value: unknown) => (value === null ? null : readText(value));
/**
 * Number.isFinite converts nothing: 0 and -5 pass, while "5", null and NaN are refused.
 */
function readNumber(value: unknown): number {
  need(Number.isFinite(value));
  return value as number;
}
function readFlag(value: unknown): boolean {
  need(typeof value === "boolean");
  return value;
}
/**
 * An unknown plan spoils the whole subscription answer. The client then keeps the subscription it
 * read before, or fails the snapshot when it has none.
 */
function readPlan(value: unknown): AccountSnapshot["subscription"]["plan"] {
  need(value === "free" || value === "standard" || value === "pro");
  return value;
}

/** What the cloud gives for a sign-in or a spent token. All but the refresh token stays in memory. */
export interface CloudSession {
  subjectId: string;
  deviceId: string;
  accessToken: string;
  accessTokenExpiresAt: string;
  refreshTokenExpiresAt: string;
}

/**
 * The refresh token is returned apart from the session, so the caller can write it to the store
 * while the session object stays without it.
 */
export function readSession(value: unknown): { session: CloudSession; refreshToken: string } {
  const answer = readObject(value);
  const session = {
    subjectId: readText(answer.subject_id),
    deviceId: readText(answer.device_id),
    accessToken: readText(answer.access_token),
    accessTokenExpiresAt: readDate(answer.access_token_expires_at),
    refreshTokenExpiresAt: readDate(answer.refresh_token_expires_at),
  };
  return { session, refreshToken: readText(answer.refresh_token) };
}

/**
 * Here expiresAt need only be text. The account parses it, and an unreadable date becomes NaN
 * there, which fails the comparison with the present time and ends the attempt.
 */
export function readSignInStart(value: unknown) {
  const answer = readObject(value);
  return {
    requestId: readText(answer.request_id),
    authorizationUrl: readText(answer.authorization_url),
    expiresAt: readText(answer.expires_at),
  };
}

export function readProfile(value: unknown): AccountSnapshot["account"] {
  const answer = readObject(value);
  return {
    subjectId: readText(answer.subject_id),
    email: readTextOrNull(answer.email),
    displayName: readTextOrNull(answer.display_name),
    avatarUrl: readTextOrNull(answer.avatar_url),
  };
}

/** The parts of the account beside the profile, each with its path and its reader. */
export const ACCOUNT_SECTIONS = {
  subscription: {
    path: "/v1/subscription",
    // The client compares subject_id before it calls the reader of a section, so these readers
    // don't check whose answer it is.
    read: (answer: Fields): AccountSnapshot["subscription"] => ({
      plan: readPlan(answer.plan_code),
      status: readText(answer.status),
      currentPeriodEndsAt: readTextOrNull(answer.current_period_ends_at),
      cancelAtPeriodEnd: readFlag(answer.cancel_at_period_end),
    }),
  },
  usage: {
    path: "/v1/usage/summary",
    read: (answer: Fields): AccountSnapshot["usage"] => ({
      balance: readNumber(answer.balance),
      usedUnits: readNumber(answer.used_units),
      periodStart: readText(answer.period_start),
      periodEnd: readText(answer.period_end),
    }),
  },
  entitlements: {
    path: "/v1/entitlements",
    read: (answer: Fields): AccountSnapshot["entitlements"] =>
      readList(answer.entitlements).map((entry) => {
        const { code, state, limit_value, valid_until } = readObject(entry);
        return {
          code: readText(code),
          state: readText(state),
          limitValue: limit_value === null ? null : readNumber(limit_value),
          validUntil: readTextOrNull(valid_until),
        };
      }),
  },
};

/**
 * Whatever fails in here leaves with one code of its own instead of the usual
 * invalid_cloud_response. The referral code may be empty, which readText would refuse, so its type
 * is checked directly.
 */
export function readReferral(value: unknown): Omit<ReferralInfo, "shareUrl"> {
  try {
    const answer = readObject(value);
    const { code } = answer;
    need(typeof code === "string");
    return {
      enabled: readFlag(answer.enabled),
      code,
      referrerRewardCredits: readNumber(answer.referrer_reward_credits),
      refereeBonusCredits: readNumber(answer.referee_bonus_credits),
      invitedCount: readNumber(answer.invited_count),
      revokedCount: readNumber(answer.revoked_count),
      earnedCreditsTotal: readNumber(answer.earned_credits_total),
    };
  } catch {
    throw new CloudFailure("invalid_referral_payload");
  }
}
