/** The last check before a value reaches the page: nothing of the account may look like a credential. */
const FORBIDDEN_KEY = /token|secret|credential|authorization|api.?key/is;

const ACCOUNT_STATES = ["signed-out", "signing-in", "loading", "ready", "stale", "error"];
const STATUS_VALUES = ["idle", "up_to_date", "soft_update", "force_update"];

const text = (value: unknown) => typeof value === "string";
const textOrNull = (value: unknown) => value === null || text(value);
/**
 * Converts nothing: the string `"1"` is refused, and so are `NaN` and the infinities.
 */
const count = Number.isFinite;

/** What a referral record holds, and nothing else. */
const REFERRAL_INFO: Record<string, (value: unknown) => boolean> = {
  enabled: (value) => typeof value === "boolean",
  code: text,
  shareUrl: text,
  referrerRewardCredits: count,
  refereeBonusCredits: count,
  invitedCount: count,
  revokedCount: count,
  earnedCreditsTotal: count,
};

const RELEASE_POLICY: typeof REFERRAL_INFO = {
  minVersion: text,
  latestVersion: text,
  downloadUrl: text,
  notes: text,
  updatedAt: textOrNull,
};

type Fields = Record<string, unknown>;
const isObject = (value: unknown): value is Fields => typeof value === "object" && value !== null;
/**
 * Goes through the rules, not the value. A missing field is tested as `undefined`, which none of
 * the rules accepts; a key without a rule goes unnoticed, so `assertReferralInfo` looks for those
 * itself.
 */
const fits = (value: Fields, rules: typeof REFERRAL_INFO) =>
  Object.entries(rules).every(([key, isValid]) => isValid(value[key]));

/**
 * Searches depth first and throws `code` at the first key that matches. With `{ list: [{ apikey: 1
 * }] }` it passes `list` and `0`, then throws at `apikey`. One `visited` serves the whole search,
 * so an object reached by two ways is searched once.
 */
function refuseCredentials(value: unknown, code: string, visited = new Set<object>()): void {
  // Bytes have no names; a film has a hundred million of them.
  if (!isObject(value) || ArrayBuffer.isView(value) || visited.has(value)) return;
  // Has to come before the loop, or an object that contains itself would be entered again and
  // again.
  visited.add(value);
  for (const [key, part] of Object.entries(value)) {
    if (FORBIDDEN_KEY.test(key)) throw new Error(code);
    refuseCredentials(part, code, visited);
  }
}

export function assertTokenFreeAccountState(value: unknown): void {
  refuseCredentials(value, "credential_shaped_account_payload");
  if (!isObject(value) || !ACCOUNT_STATES.includes(value.state as string)) throw new Error("invalid_account_payload");
}

export function assertReferralInfo(value: unknown): void {
  if (!isObject(value)) throw new Error("invalid_referral_payload");
  for (const key of Object.keys(value)) {
    // Comes before the test for unknown keys: `secretCode` is unknown too, and would otherwise get
    // the general error.
    if (FORBIDDEN_KEY.test(key)) throw new Error("credential_shaped_referral_payload");
    // With `in` instead, inherited names such as `toString` would count as known.
    if (!Object.hasOwn(REFERRAL_INFO, key)) throw new Error("invalid_referral_payload");
  }
  if (!fits(value, REFERRAL_INFO)) throw new Error("invalid_referral_payload");
}

export function assertAppReleaseState(value: unknown): void {
  const valid =
    isObject(value) &&
    STATUS_VALUES.includes(value.status as string) &&
    textOrNull(value.checkedAt) &&
    (value.policy === null || (isObject(value.policy) && fits(value.policy, RELEASE_POLICY)));
  if (!valid) throw new Error("invalid_app_release_payload");
}

export const assertCredentialFree = (value: unknown): void =>
  refuseCredentials(value, "credential_shaped_managed_payload");

export function assertCanonicalInputModalities(models: unknown[]): void {
  for (const model of models) {
    const valid = isObject(model) && (model.input_modalities === undefined || hasCanonicalModalities(model));
    if (!valid) throw new Error("invalid_managed_models_payload");
  }
}

/**
 * Compared as JSON, so order and repetition count: `["image","text"]` is refused. Models of
 * another capability pass only without the field.
 */
const hasCanonicalModalities = ({ capability, input_modalities: modalities }: Fields) =>
  capability === "text" && ['["text"]', '["text","image"]'].includes(JSON.stringify(modalities));

/**
 * The search can run before the shape is known, since it passes over whatever isn't an object.
 */
export function assertManagedModels(value: unknown): void {
  assertCredentialFree(value);
  if (!Array.isArray(value)) throw new Error("invalid_managed_models_payload");
  assertCanonicalInputModalities(value);
}

export function assertManagedResponse(value: unknown): void {
  assertCredentialFree(value);
  if (!isObject(value)) throw new Error("invalid_managed_response_payload");
}
