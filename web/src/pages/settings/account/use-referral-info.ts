/*
 * Fetches the invitation data through the desktop bridge once the account is ready or stale, and
 * keeps them together with the id of the account they were fetched for.
 */
import { useCallback, useEffect, useState } from "react";
import { shownSnapshot, useAccountStore } from "../../../generation/sources/account-store.ts";
import type { ReferralInfo } from "../../../lib/desktop/account.ts";

interface Referral {
  /** Whose it is. */
  owner?: string;
  info: ReferralInfo | null;
  disabled: boolean;
}

/** The invitation programme of the signed-in account; `info` is null while it has none. */
export function useReferralInfo() {
  const [{ info, disabled, owner: invites }, setReferral] = useState<Referral>({ info: null, disabled: false });
  const owner = useAccountStore(({ account }) => shownSnapshot(account)?.account.subjectId);
  const state = useAccountStore(({ account }) => account.state);

  const load = useCallback(async () => {
    const found = await window.lumavane?.account?.getReferralInfo();
    // `owner` is the account for which this request began, so a late answer is still filed under
    // the old id after a change of account.
    if (found) setReferral({ owner, info: found.enabled ? found : null, disabled: !found.enabled });
  }, [owner]);
  useEffect(() => {
    if (state === "ready" || state === "stale") load().catch(() => setReferral({ info: null, disabled: true }));
  }, [state, load]);
  // A failed reload keeps the earlier data, whereas a failure in the effect clears them.
  const reload = useCallback(() => load().catch(() => undefined), [load]);

  // Data fetched for account "a" are withheld as soon as "b" is signed in, even before its own
  // answer comes.
  return { info: invites === owner ? info : null, disabled, reload };
}
