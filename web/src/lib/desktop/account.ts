/*
 * Types the account and app release data that pass between page and host, and names the channels
 * that carry them. Signing in, signing out and refreshing the account answer with no value, so
 * their outcome has to be read from an `AccountState`, asked for with `getState` or received
 * through `onChanged`. The release channels work on a `ReleaseState` in the same way, except that
 * their `refresh` also answers with the state itself.
 */
import { ask, push } from "./channel.ts";

export type AccountErrorCode =
  | "auth_start_failed"
  | "auth_return_impossible"
  | "auth_callback_invalid"
  | "auth_expired"
  | "session_revoked"
  | "secure_storage_unavailable"
  | "account_refresh_failed";

/** What a request to the cloud can fail with, as the message of its error. */
export type CloudErrorCode =
  | "cloud_request_failed"
  | "invalid_cloud_response"
  | "signed_out"
  | "session_revoked"
  | "account_refresh_failed"
  | "invalid_referral_payload"
  | "secure_storage_unavailable"
  | "invalid_auth_session";

/**
 * These are keys of `AccountSnapshot`, so a stale name leads straight to its values. With
 * `["usage"]`, the balance is an earlier one while the plan is current.
 */
export type AccountSection = "subscription" | "usage" | "entitlements";

export interface AccountSnapshot {
  account: { subjectId: string; email: string | null; displayName: string | null; avatarUrl: string | null };
  subscription: {
    plan: "free" | "standard" | "pro";
    status: string;
    currentPeriodEndsAt: string | null;
    cancelAtPeriodEnd: boolean;
  };
  usage: { balance: number; usedUnits: number; periodStart: string; periodEnd: string };
  entitlements: { code: string; state: string; limitValue: number | null; validUntil: string | null }[];
  fetchedAt: string;
  /** Sections that could not be read and show their earlier values. */
  staleSections?: AccountSection[];
}

/** What the page knows of the account. It never holds a credential. */
export type AccountState =
  | { state: "signed-out" }
  | { state: "signing-in" }
  | { state: "loading"; previous?: AccountSnapshot }
  | { state: "ready"; snapshot: AccountSnapshot }
  | { state: "stale"; snapshot: AccountSnapshot; code: AccountErrorCode }
  | { state: "error"; code: AccountErrorCode };

/**
 * Not part of `AccountState`, so `onChanged` doesn't bring it: a page that wants newer counts has
 * to ask again.
 */
export interface ReferralInfo {
  enabled: boolean;
  code: string;
  shareUrl: string;
  referrerRewardCredits: number;
  refereeBonusCredits: number;
  invitedCount: number;
  revokedCount: number;
  earnedCreditsTotal: number;
}

export type ReleaseStatus = "idle" | "up_to_date" | "soft_update" | "force_update";

export interface ReleasePolicy {
  minVersion: string;
  latestVersion: string;
  downloadUrl: string;
  notes: string;
  updatedAt: string | null;
}

/**
 * The type doesn't tie `policy` to `status`: check it for null even when an update is reported.
 */
export interface ReleaseState {
  status: ReleaseStatus;
  policy: ReleasePolicy | null;
  /** When the last check succeeded. */
  checkedAt: string | null;
}

/**
 * "idle" rather than "up_to_date", because no check has succeeded yet.
 */
export const INITIAL_RELEASE_STATE: ReleaseState = { status: "idle", policy: null, checkedAt: null };

/**
 * The number after each channel name equals the length of the argument tuple: change both
 * together.
 */
export const ACCOUNT = {
  getState: ask<[], AccountState>("account:get-state", 0),
  signIn: ask<[], void>("account:sign-in", 0),
  retrySignIn: ask<[], void>("account:retry-sign-in", 0),
  cancelSignIn: ask<[], void>("account:cancel-sign-in", 0),
  signOut: ask<[], void>("account:sign-out", 0),
  refresh: ask<[], void>("account:refresh", 0),
  openAccountPage: ask<[], void>("account:open-page", 0),
  getReferralInfo: ask<[], ReferralInfo>("account:referral-info", 0),
  onChanged: push<AccountState>("account:changed"),
};

export const APP_RELEASE = {
  getState: ask<[], ReleaseState>("app-release:get-state", 0),
  refresh: ask<[], ReleaseState>("app-release:refresh", 0),
  openDownload: ask<[], void>("app-release:open-download", 0),
  onChanged: push<ReleaseState>("app-release:state-changed"),
};
