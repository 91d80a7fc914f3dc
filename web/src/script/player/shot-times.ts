import type { ScriptShot } from "../../types/script.ts";

/** How long a shot without a duration is shown until it has a film. */
const STILL_SECONDS = 4;

export const shotSeconds = ({ duration }: Pick<ScriptShot, "duration">): number =>
  duration > 0 ? duration : STILL_SECONDS;

export function formatClock(seconds: number): string {
  const whole = Math.floor(seconds);
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, "0")}`;
}

type Taken = Pick<ScriptShot, "shotSize" | "angle" | "movement" | "duration" | "mood">;

/** How a shot is taken, in a few words. */
export const shotMetaLine = ({ shotSize, angle, movement, duration, mood }: Taken): string =>
  [shotSize, angle, movement, duration > 0 && `${duration}s`, mood].filter(Boolean).join(" · ") || "—";
