/*
 * Checks how long a refused file change is repeated, with a clock that moves only when the fake
 * change is refused.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { whenFree } from "./busy-files.ts";

// Only the date is faked: the pauses between attempts use real timers and would hang if those were
// faked too.
beforeEach(() => void vi.useFakeTimers({ toFake: ["Date"] }));
afterEach(() => void vi.useRealTimers());

/** Refused so many times, with a second between them, before it goes well. */
function refused(times: number, code: string) {
  // The current call is already counted, so four refusals mean success on the fifth call.
  const change = vi.fn(async () => {
    if (change.mock.calls.length > times) return "done";
    vi.advanceTimersByTime(1000);
    throw Object.assign(new Error(code), { code });
  });
  return change;
}

test("a file that somebody reads is tried again for five seconds, on Windows alone", async () => {
  for (const code of ["EPERM", "EACCES", "EBUSY"]) {
    expect(await whenFree(refused(4, code), "win32")).toBe("done");
    for (const platform of ["linux", "darwin"] as const) {
      const change = refused(1, code);
      await expect(whenFree(change, platform)).rejects.toThrow(code);
      expect(change).toHaveBeenCalledOnce();
    }
  }
  const endless = refused(100, "EPERM");
  await expect(whenFree(endless, "win32")).rejects.toThrow("EPERM");
  // The fifth refusal sets the clock to 5000 ms, which reaches the limit, so no sixth attempt
  // follows.
  expect(endless).toHaveBeenCalledTimes(5);
  const other = refused(1, "ENOSPC");
  await expect(whenFree(other, "win32")).rejects.toThrow("ENOSPC");
  expect(other).toHaveBeenCalledOnce();
});
