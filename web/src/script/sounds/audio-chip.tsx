import type { ShotAudioRef } from "../../types/script.ts";

/** A sound of a shot that can be heard. Only one plays at a time. */
export function AudioChip(_props: { audio: ShotAudioRef; onRemove?: () => void }) {
  return null;
}
