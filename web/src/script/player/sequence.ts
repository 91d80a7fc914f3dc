import { createStore } from "zustand/vanilla";

/** One shot as it is played: its film, or else a picture for some seconds. */
export interface TimelineItem {
  shotId: string;
  seconds: number;
  filmId?: string | undefined;
}

/** One shot by itself, or all of them. */
export type PlayMode = "shot" | "seq";

export interface SequenceState {
  timeline: readonly TimelineItem[];
  shotId: string | undefined;
  mode: PlayMode;
  isPlaying: boolean;
  /** All shots were played to the end. */
  isEnded: boolean;
  /** Seconds into the shot. */
  elapsed: number;
  /** As its film says; 0 until that is known, and for pictures. */
  filmSeconds: number;
  /** A film that can't be played. Its shot counts as one without a film. */
  brokenFilm: string | undefined;
}

export type FilmElement = EventTarget &
  Pick<HTMLVideoElement, "currentTime" | "duration" | "paused" | "ended" | "pause"> & { play(): Promise<void> };

const TICK_MS = 250;
const AT_START = { elapsed: 0, filmSeconds: 0, brokenFilm: undefined };

export const indexOf = ({ timeline, shotId }: Pick<SequenceState, "timeline" | "shotId">): number =>
  Math.max(
    0,
    timeline.findIndex((item) => item.shotId === shotId),
  );
const itemOf = (state: SequenceState): TimelineItem | undefined => state.timeline[indexOf(state)];
const filmOf = (state: SequenceState): string | undefined => {
  const id = itemOf(state)?.filmId;
  return id === state.brokenFilm ? undefined : id;
};
export const totalOf = (state: SequenceState): number => state.filmSeconds || (itemOf(state)?.seconds ?? 0);

export type Sequence = ReturnType<typeof createSequence>;

/** Plays the shots of a script, films and pictures alike, one by one or all in a row. */
export function createSequence(first?: string) {
  const store = createStore<SequenceState>()(() => ({
    timeline: [],
    shotId: first,
    mode: "shot",
    isPlaying: false,
    isEnded: false,
    ...AT_START,
  }));
  const now = store.getState;
  let film: FilmElement | null = null;
  let ticking: ReturnType<typeof setInterval> | undefined;
  /** The film that plays has begun by itself: whoever writes meanwhile stays where he is. */
  let isUnasked = false;

  const stopTicking = () => {
    clearInterval(ticking);
    ticking = undefined;
  };
  /** Has the film, or the clock of a picture, do what the state says. */
  const follow = () => {
    const state = now();
    const isPicture = itemOf(state) !== undefined && !filmOf(state);
    if (!state.isPlaying || !isPicture) stopTicking();
    else if (!ticking) {
      let last = performance.now();
      ticking = setInterval(() => {
        const time = performance.now();
        const elapsed = now().elapsed + (time - last) / 1000;
        last = time;
        const total = totalOf(now());
        set({ elapsed: Math.min(elapsed, total) });
        if (elapsed >= total) endShot(false);
      }, TICK_MS);
    }
    if (!film) return;
    if (!state.isPlaying && !film.paused) film.pause();
    // One that is over tells so in a moment, and would only begin anew.
    if (!state.isPlaying || !film.paused || film.ended) return;
    const own = film;
    own.play().catch((error: unknown) => {
      // A film that another one takes the place of hasn't refused.
      const isReplaced = own !== film || (error instanceof Error && error.name === "AbortError");
      if (!isReplaced) set({ isPlaying: false });
    });
  };
  const set = (patch: Partial<SequenceState>) => {
    if (patch.isPlaying === false) isUnasked = false;
    store.setState(patch);
    follow();
  };
  /** Goes to the start of a shot, also of the one that is shown. */
  const goTo = (index: number, change: Partial<SequenceState> = {}) => {
    const patch = { ...(isUnasked && { isPlaying: false }), ...change };
    isUnasked = false;
    const item = now().timeline[index];
    if (item && item.shotId === now().shotId) {
      if (film) film.currentTime = 0;
      set({ ...patch, elapsed: 0 });
    } else {
      stopTicking();
      set({ ...patch, ...AT_START, shotId: item?.shotId });
    }
  };
  const endShot = (isFilm: boolean) => {
    const state = now();
    const next = indexOf(state) + 1;
    const isLast = next >= state.timeline.length;
    if (isUnasked) set({ isPlaying: false });
    else if (state.mode === "seq") {
      if (isLast) set({ isPlaying: false, isEnded: true });
      else goTo(next);
    } else if (isFilm && !isLast) goTo(next, { isPlaying: false });
    else set({ isPlaying: false });
  };
  const play = () => {
    const state = now();
    if (film?.ended) film.currentTime = 0;
    if (state.isEnded) goTo(0, { isEnded: false, isPlaying: true });
    else set({ isPlaying: true, ...(!film && state.elapsed >= totalOf(state) && { elapsed: 0 }) });
  };

  return {
    store,
    /** The shots as they are now. The one that is shown stays, at its start if its film is another one. */
    show(timeline: readonly TimelineItem[]) {
      const before = now();
      const isKept = timeline.some(({ shotId }) => shotId === before.shotId);
      const shotId = isKept ? before.shotId : timeline[Math.min(indexOf(before), timeline.length - 1)]?.shotId;
      const isSame = isKept && itemOf(before)?.filmId === itemOf({ ...before, timeline })?.filmId;
      set({ timeline, shotId, ...(!isSame && AT_START) });
    },
    select(shotId: string) {
      const index = now().timeline.findIndex((item) => item.shotId === shotId);
      if (index < 0) return;
      if (shotId === now().shotId) set({ isEnded: false });
      else goTo(index, { isEnded: false });
    },
    step(by: number) {
      const index = indexOf(now()) + by;
      if (now().timeline[index]) goTo(index, { isEnded: false });
    },
    setMode: (mode: PlayMode) => set({ mode }),
    play,
    /** Shows a film that the user has waited for, and nothing after it. */
    playArrived() {
      const { mode, isPlaying } = now();
      if (mode === "seq" && isPlaying) return;
      set({ isPlaying: true, isEnded: false });
      isUnasked = true;
    },
    pause: () => set({ isPlaying: false }),
    toggle() {
      if (now().isPlaying) set({ isPlaying: false });
      else play();
    },
    /** Plays all shots from the first one. */
    playAll: () => goTo(0, { mode: "seq", isEnded: false, isPlaying: true }),
    replay: () => goTo(0, { isEnded: false, isPlaying: true }),
    /** Goes to a part of the shot, from 0 to 1. */
    seek(ratio: number) {
      const elapsed = Math.min(1, Math.max(0, ratio)) * totalOf(now());
      if (film && Number.isFinite(film.duration)) film.currentTime = elapsed;
      set({ elapsed, isEnded: false });
    },
    /** The film of the shot can't be played. */
    skipFilm: () => set({ brokenFilm: itemOf(now())?.filmId }),
    /** Takes the element that shows the shot's film; returns how to let it go. */
    attach(element: FilmElement | null): (() => void) | undefined {
      if (!element) return undefined;
      film = element;
      const listening = new AbortController();
      const on = (name: string, listener: () => void) =>
        element.addEventListener(name, listener, { signal: listening.signal });
      on("play", () => set({ isPlaying: true }));
      // The system's own keys pause films too. One that is over pauses by itself.
      on("pause", () => element.paused && !element.ended && set({ isPlaying: false }));
      on("ended", () => endShot(true));
      on("timeupdate", () => set({ elapsed: element.currentTime }));
      on("durationchange", () => set({ filmSeconds: Number.isFinite(element.duration) ? element.duration : 0 }));
      follow();
      return () => {
        listening.abort();
        if (film === element) film = null;
      };
    },
    stop: stopTicking,
  };
}
