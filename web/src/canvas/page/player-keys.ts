const toggle = (player: HTMLMediaElement): void => {
  if (player.paused) player.play().catch(() => {});
  else player.pause();
};
const seek = (player: HTMLMediaElement, by: number): void => {
  if (player.duration) player.currentTime += by * player.duration;
};
const change = (player: HTMLMediaElement, by: number): void => {
  player.volume = Math.min(1, Math.max(0, player.volume + by));
};

/** As the browser's own player does while it has the focus. */
const KEYS: Readonly<Record<string, (player: HTMLMediaElement) => void>> = {
  " ": toggle,
  Enter: toggle,
  ArrowLeft: (player) => seek(player, -0.01),
  ArrowRight: (player) => seek(player, 0.01),
  Home: (player) => seek(player, -1),
  End: (player) => seek(player, 1),
  ArrowDown: (player) => change(player, -0.05),
  ArrowUp: (player) => change(player, 0.05),
};

/** For a player that was clicked, and whose keys arrive elsewhere. */
export function passToPlayer(player: HTMLMediaElement, event: KeyboardEvent): void {
  const act = !event.ctrlKey && !event.metaKey && !event.altKey && KEYS[event.key];
  if (!act) return;
  event.preventDefault();
  event.stopPropagation();
  act(player);
}
