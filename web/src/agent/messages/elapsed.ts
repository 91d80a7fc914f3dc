/*
 * Turns a duration into translated words and offers a clock that redraws its component each
 * second, until that component goes away.
 */
import { useEffect, useState } from "react";
import { translate } from "../../ui/i18n/runtime.ts";

export function elapsedText(milliseconds: number): string {
  // Whole seconds, rounded down and never below 0: 125900 ms gives 125, shown as 2 minutes and 5
  // seconds.
  const all = Math.max(0, Math.floor(milliseconds / 1000));
  const seconds = all % 60;
  return all < 60
    ? translate("agent.message.turnDurationSeconds", { seconds })
    : translate("agent.message.turnDurationMinutes", { minutes: Math.floor(all / 60), seconds });
}

/** The time, every second. */
export function useNow(): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return now;
}
