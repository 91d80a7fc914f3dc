import { create } from "zustand";
import { translate } from "../../ui/i18n/runtime.ts";
import { NOT_ORDERED, RequestError } from "../shared/errors.ts";

/** By then the window is closed. Where something has kept it open, its user works on. */
const LONGEST_END_MS = 60_000;

/** The user has quit. Only the answers to orders under way are waited for: what is ordered now would be lost. */
export const useLastOrders = create(() => ({ areOver: false }));

export function endOrders(): void {
  useLastOrders.setState({ areOver: true });
  setTimeout(() => useLastOrders.setState({ areOver: false }), LONGEST_END_MS);
}

/** Asked by whatever sends an order, right before it does: what comes first may have taken until after the quit. */
export function assertOrdersOpen(): void {
  if (!useLastOrders.getState().areOver) return;
  throw new RequestError(translate("canvas.remoteTask.interrupted"), { code: NOT_ORDERED });
}
