import { create } from "zustand";

interface Playing {
  /** The address of what plays. */
  url: string | null;
}
/** The page's one player of single sounds: the second one ends the first. */
export const usePlayingSound = create<Playing>()(() => ({ url: null }));

let player: HTMLAudioElement | null = null;

/** Stops what plays; with an address only that. */
export function stopSound(url = usePlayingSound.getState().url): void {
  if (!player || usePlayingSound.getState().url !== url) return;
  player.pause();
  player = null;
  usePlayingSound.setState({ url: null });
}

/** Plays a sound from its beginning. Fails when it can't be played. */
export async function playSound(url: string): Promise<void> {
  stopSound();
  const own = new Audio(url);
  player = own;
  usePlayingSound.setState({ url });
  const isOwn = () => player === own;
  own.addEventListener("ended", () => isOwn() && stopSound());
  try {
    await own.play();
  } catch (error) {
    // Somebody else's turn has come before it began.
    if (!isOwn()) return;
    stopSound();
    throw error;
  }
}
