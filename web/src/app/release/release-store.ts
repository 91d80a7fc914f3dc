/*
 * Keeps the host's last release state, the end of a snooze and whether the release dialog is open.
 * With a bridge on window, initialize loads the state once and then follows its changes, and
 * refresh asks for a check. Without one the state stays as it began.
 */
import { create } from "zustand";
import { INITIAL_RELEASE_STATE, type ReleaseState } from "../../lib/desktop/account.ts";

export const RELEASE_SNOOZE_MS = 30 * 60_000;

interface ReleaseStore {
  state: ReleaseState;
  snoozedUntil: number | null;
  releaseModalOpen: boolean;
  initialize: () => Promise<void>;
  /** Answers whether the host could check. */
  refresh: () => Promise<boolean>;
  snooze: () => void;
  setReleaseModalOpen: (open: boolean) => void;
}

/**
 * Looked up on each call, and null where there is no window or no bridge.
 */
export const releaseBridge = () => globalThis.window?.lumavane?.appRelease ?? null;

/**
 * Shared by all callers of initialize, so that the host gets one subscription however often it is
 * called.
 */
let starting: Promise<void> | null = null;

/** What the host decided about the running version. The page never judges it itself. */
export const useReleaseStore = create<ReleaseStore>()((set, get) => ({
  state: INITIAL_RELEASE_STATE,
  snoozedUntil: null,
  releaseModalOpen: false,
  initialize: () => {
    const bridge = releaseBridge();
    if (!bridge) return Promise.resolve();
    // Subscribes only after the first state is set, so that this older answer can't overwrite a
    // later change. A failed read still leads to the subscription.
    starting ??= bridge
      .getState()
      .catch(() => INITIAL_RELEASE_STATE)
      .then((state) => {
        set({ state });
        bridge.onChanged((next) => set({ state: next }));
      });
    return starting;
  },
  refresh: async () => {
    const { checkedAt } = get().state;
    try {
      const state = await releaseBridge()?.refresh();
      if (!state) return false;
      set({ state });
      // After a check in vain the host answers with what it knew before.
      return state.checkedAt !== checkedAt;
    } catch {
      return false;
    }
  },
  snooze: () => set({ snoozedUntil: Date.now() + RELEASE_SNOOZE_MS }),
  setReleaseModalOpen: (releaseModalOpen) => set({ releaseModalOpen }),
}));

const isOffered = ({ status }: ReleaseState) => status === "soft_update" || status === "force_update";
export const useHasNewVersion = () => useReleaseStore(({ state }) => isOffered(state));

/**
 * The end itself no longer counts as snoozed. The snooze is held in memory, so a reload forgets
 * it.
 */
export const shouldShowForceUpdate = (state: ReleaseState, snoozedUntil: number | null, now: number): boolean =>
  state.status === "force_update" && (snoozedUntil === null || now >= snoozedUntil);
