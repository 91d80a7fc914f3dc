import { useEffect } from "react";
import type { ManagedModelDescriptor } from "../../lib/desktop/managed-models.ts";
import { shownSnapshot, useAccountStore } from "./account-store.ts";
import { type ManagedCatalogSnapshot, useManagedCatalog } from "./managed-catalog.ts";

const loader = () => import("../managed/catalog.ts");

/** Reads the plan's models, unless they were read within the last minute. */
export const loadManagedModels = async (): Promise<readonly ManagedModelDescriptor[]> =>
  (await loader()).loadManagedModels();

/** Reads them anew, after a failure or a change of the plan. */
export const reloadManagedModels = async (): Promise<readonly ManagedModelDescriptor[]> =>
  (await loader()).reloadManagedModels();

/** Nothing that one account could use is shown to the next one. */
export const forgetManagedModels = async (): Promise<void> => (await loader()).forgetManagedModels();

/** Follows the plan's models while they are asked for. */
export function useManagedModels(isWanted: boolean): ManagedCatalogSnapshot | null {
  const owner = useAccountStore(({ account }) => shownSnapshot(account)?.account.subjectId);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever signs in has a plan of his own.
  useEffect(() => {
    // What went wrong stands in the snapshot.
    if (isWanted) loadManagedModels().catch(() => undefined);
  }, [isWanted, owner]);
  return useManagedCatalog((state) => state.snapshot);
}

/** Forgets the plan's models as soon as nobody is signed in, or somebody else. */
export function followPlanOwner(): () => void {
  let owner: string | undefined;
  return useAccountStore.subscribe(({ account, initialized }, before) => {
    const subject = shownSnapshot(account)?.account.subjectId;
    const isOver = initialized && account.state === "signed-out" && before.account.state !== "signed-out";
    if (isOver || (owner && subject && owner !== subject)) void forgetManagedModels().catch(() => undefined);
    owner = subject ?? owner;
  });
}
