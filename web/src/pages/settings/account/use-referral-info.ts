import { useCallback, useEffect, useState } from "react";
import { useAccountStore } from "../../../generation/sources/account-store.ts";
import type { ReferralInfo } from "../../../lib/desktop/account.ts";

/** The invitation programme of the signed-in account; `info` is null while it has none. */
export function useReferralInfo() {
  const [referral, setReferral] = useState<{ info: ReferralInfo | null; disabled: boolean }>({
    info: null,
    disabled: false,
  });
  const state = useAccountStore(({ account }) => account.state);

  const load = useCallback(async () => {
    const info = await window.lumavane?.account?.getReferralInfo();
    if (info) setReferral({ info: info.enabled ? info : null, disabled: !info.enabled });
  }, []);
  useEffect(() => {
    if (state === "ready" || state === "stale") load().catch(() => setReferral({ info: null, disabled: true }));
  }, [state, load]);
  const reload = useCallback(() => load().catch(() => undefined), [load]);

  return { ...referral, reload };
}
