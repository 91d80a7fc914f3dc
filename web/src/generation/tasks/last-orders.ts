import { create } from "zustand";
import { raceAbort } from "../../lib/race-abort.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { isAbort, NOT_ORDERED, normalizeRequestError, RequestError } from "../shared/errors.ts";

/** By then the window is closed. Where something has kept it open, its user works on. */
const LONGEST_END_MS = 60_000;

/** The user has quit. Only the answers to orders under way are waited for: what is ordered now would be lost. */
export const useLastOrders = create(() => ({ areOver: false }));

export function endOrders(): void {
  useLastOrders.setState({ areOver: true });
  setTimeout(() => useLastOrders.setState({ areOver: false }), LONGEST_END_MS);
}

const interrupted = () => new RequestError(translate("canvas.remoteTask.interrupted"), { code: NOT_ORDERED });

/** Asked by whatever sends an order, right before it does: what comes first may have taken until after the quit. */
export function assertOrdersOpen(): void {
  if (useLastOrders.getState().areOver) throw interrupted();
}

/**
 * What comes before an order, such as sending its references. It ends when the user quits: nobody waits for it, nor
 * takes it for an order that may have arrived. When it fails nothing runs and nothing is charged, whatever its cause
 * was; the cause stays out of the error, and the browser's own words too, since a lost connection would say that nobody
 * knows.
 */
export async function beforeOrder<T>(signal: AbortSignal | undefined, work: () => Promise<T>): Promise<T> {
  const quit = new AbortController();
  const stop = useLastOrders.subscribe(({ areOver }) => areOver && quit.abort(interrupted()));
  try {
    return await raceAbort(work(), quit.signal);
  } catch (error) {
    if (signal?.aborted || isAbort(error)) throw error;
    const message = normalizeRequestError(error, translate("apiErrors.requestFailed"));
    throw new RequestError(message, { code: NOT_ORDERED });
  } finally {
    stop();
  }
}
